/** Gives a group its first signed state, when its creator switches the roles on. */
import { creerEtatGenesis } from '../../groups/genesis.ts';
import { signerEtat, validerEtat } from '../../groups/groupe.ts';
import type { GroupState } from '../../groups/types.ts';
import type { ChatId } from '../../transport/protocol.ts';
import { refusal, requireAccess } from '../errors.ts';
import type { App } from '../store.ts';
import { isInDoubt } from './catching-up.ts';
import { adopt, greet, inTurn, thumbprintsOf } from './publishing.ts';

export async function activerEtatV2(app: App, chatId: ChatId): Promise<GroupState> {
  requireAccess(app);
  const chat = app.chats.get(chatId);
  if (chat?.type !== 'group') throw new Error('groupe inconnu');
  if (chat.state) return chat.state;
  const { id: self, identity, name } = app.me!;
  // In a group without anyone who leads it, a member would found one of his own and cut himself off.
  if ((chat.owner ?? chat.admins?.[0]) !== self) throw refusal('createur_attendu');
  // Somebody removed may be the first to tell his new device of a group: the others know whether it has roles already
  if (chat.listed?.isRumour && (app._groups.telling.has(chatId) || isInDoubt(app, chat))) throw refusal('groupe_non_confirme');
  await app.refreshContactKeys({ force: true }).catch(() => {}); // the keys held will do
  await thumbprintsOf(app, chat.members);
  const founded = await inTurn(app, chatId, async () => {
    if (chat.state) return null;
    const members = [...new Set([self, ...chat.members])]; // in former groups any member can have left their founder out
    const keys = await thumbprintsOf(app, members); // someone may have come in meanwhile
    const { avatar } = chat;
    const first = creerEtatGenesis({ groupId: chat.groupId!, owner: self, members, keys, name: chat.name, avatar });
    const state = await signerEtat(first, identity.sign.private, self);
    const details = validerEtat(state);
    if (details.length) throw Object.assign(refusal('etat_invalide'), { details });
    await adopt(app, chat, state);
    app._systemMessage(chat, `${name} a activé les rôles du groupe`, { silent: true });
    return state;
  });
  if (!founded) return chat.state!;
  // To those who are known to understand it the state says enough.
  greet(
    chat,
    app._recipients(chat).filter(id => app._capableEtat(chat, id)),
  );
  await Promise.all([app._diffuserEtat(chat, founded), app._annoncerCapacite(chat)]);
  return founded;
}
