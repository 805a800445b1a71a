/** The minutes of a meeting or of a conversation: a preview, and the two files that it can become. */
import { nomDe } from '../../core/store/people/contacts.ts';
import type { App } from '../../core/store/store.ts';
import type { ChatId } from '../../core/transport/protocol.ts';
import { t } from '../../i18n/index.ts';
import { type Child, downloadBlob, el, fmtBytes, icon, type ModalHandle, openModal, toast } from '../kit/dom.ts';
import {
  compteRenduHtml,
  compteRenduMarkdown,
  comptesPresence,
  dateLisible,
  joindre,
  libelleEtat,
  libellePresence,
  metaAction,
} from './minutes-documents.ts';
import { type CompteRendu, construireCompteRendu } from './minutes-model.ts';

/** Shows the minutes as they are now: what comes later is not in them. Null when there is nothing to take them of. */
export function ouvrirCompteRendu({ app }: { app: App }, chatId: ChatId, reunionId: string | null = null): ModalHandle | null {
  // A blank id skips the building, so it ends in the same error toast as a model that comes back
  // null.
  const modele = chatId.trim()
    ? construireCompteRendu({
        chat: app.chats.get(chatId),
        messages: app.messagesOf(chatId),
        reunionId,
        // The property does not shadow the import: the call inside reaches the imported function,
        // with `app` already bound to it.
        nomDe: (id: string) => nomDe(app, id),
        moi: app.me?.id,
        maintenant: Date.now(),
      })
    : null;
  // Null covers a blank chat id, a meeting that is not among the messages, and a failure while
  // building. The three share one toast, and the caller gets null in place of a handle.
  if (!modele) {
    toast(t('cr.erreur'), 'error');
    return null;
  }
  return openModal({ title: t('cr.title'), body: apercu(modele), wide: true, className: 'cr' });
}

/**
 * Participants do not count here. A conversation in which people wrote, but with no decision,
 * action, file or meeting, is shown as empty although it has names to list.
 */
const aQuelqueChose = ({ reunion, ordreDuJour, decisions, actions, fichiers, presences }: CompteRendu): boolean =>
  !!reunion || [ordreDuJour, decisions, actions, fichiers].some(({ length }) => length > 0) || presences.total > 0;

/**
 * Draws the title and the warning first, since they stand even over empty minutes, then the export
 * buttons, the meeting line and the sections. The export buttons keep this same `modele`, so a
 * file saved later carries the moment of the preview and not that of the click.
 */
function apercu(modele: CompteRendu): HTMLElement {
  const { titre, reunion, genereLe } = modele;
  const body = el(
    'div',
    { className: 'cr__body' },
    el('header', {}, el('h3', { dir: 'auto', text: titre }), el('p', { className: 'soft', text: t('cr.sousTitre') })),
    el('p', { className: 'note is-warning cr__warning' }, icon('info'), el('span', { text: t('cr.warning') })),
  );
  // Returning here leaves out the export buttons too, so minutes without content cannot be saved
  // from this dialog.
  if (!aQuelqueChose(modele)) {
    body.append(el('p', { className: 'soft', text: t('cr.empty') }));
    return body;
  }
  body.append(
    el(
      'div',
      { className: 'cr__exports' },
      boutonExport('cr.exportHtml', 'btn--primary', () => {
        // The document is built at the click, not when the dialog opens. An error in building it
        // is therefore caught by `boutonExport` and leaves the preview standing.
        const { nom, html } = compteRenduHtml(modele);
        downloadBlob(new Blob([html], { type: 'text/html' }), nom);
      }),
      boutonExport('cr.exportMarkdown', 'btn--ghost', () => {
        const { nom, markdown } = compteRenduMarkdown(modele);
        downloadBlob(new Blob([markdown], { type: 'text/markdown' }), nom);
      }),
    ),
  );
  // Null for the minutes of a whole conversation, which have no date or length of their own.
  if (reunion) {
    const when = t('reunions.dateLabel', { date: dateLisible(reunion.quand), duree: reunion.dureeMin });
    body.append(el('p', { className: 'cr__when' }, icon('calendar'), when));
  }
  body.append(
    el('section', { className: 'cr__preview' }, el('h3', { text: t('cr.apercu') }), sections(modele)),
    el('p', { className: 'soft cr__foot', text: t('cr.genereLe', { date: dateLisible(genereLe) }) }),
  );
  return body;
}

/**
 * Wraps an export so that its outcome is told either way. `run` has to be synchronous: a promise
 * it returned would not be awaited, and the success toast would come before a later failure.
 */
function boutonExport(label: string, className: string, run: () => void): HTMLElement {
  const save = () => {
    try {
      run();
      // Reached when `run` has returned without throwing, so building the text and starting the
      // download are both behind it.
      toast(t('cr.exporte'), 'success');
    } catch (error) {
      console.warn('[kelva] compte rendu', error);
      toast(t('cr.erreur'), 'error');
    }
  };
  return el('button', { type: 'button', className: `btn ${className}`, on: { click: save } }, icon('download'), t(label));
}

/**
 * Gives the preview's blocks in the order that the HTML and Markdown files follow as well. Whoever
 * moves or adds a section here has to do the same in `minutes-documents.ts`, or the preview and
 * the files will differ.
 */
function sections({ participants, presences, ordreDuJour, decisions, actions, fichiers }: CompteRendu): Child[] {
  // The children are arguments, so they are built even when `length` is 0 and the result is then
  // false. What is passed here must therefore cope with empty lists.
  const section = (title: string, length: number, ...children: Child[]) =>
    length > 0 && el('section', { className: 'cr__section' }, el('h4', { text: t(title) }), ...children);
  // A sender whose name came out empty still gets a visible word. The `bdi` keeps a name written
  // from right to left from reordering the text next to it.
  const person = (name: string) => el('bdi', { className: 'cr__person', text: name || t('cr.aucune') });
  return [
    section(
      'cr.participants',
      participants.length,
      el(
        'ul',
        { className: 'cr__people' },
        participants.map(name => el('li', { className: 'chip', title: name }, el('bdi', { text: name }))),
      ),
    ),
    section(
      'cr.presences',
      presences.total,
      el('p', { className: 'soft', text: joindre(...comptesPresence(presences)) }),
      presences.liste.map(({ auteur, presence }) =>
        el(
          'div',
          { className: 'cr__line' },
          person(auteur),
          el('strong', { className: 'cr__presence', dataset: { presence }, text: libellePresence(presence) }),
        ),
      ),
    ),
    section(
      'cr.ordreDuJour',
      ordreDuJour.length,
      el(
        'ol',
        {},
        ordreDuJour.map(point => el('li', {}, el('div', { dir: 'auto', text: point }))),
      ),
    ),
    section(
      'cr.decisions',
      decisions.length,
      decisions.map(({ auteur, ts, texte }) =>
        el(
          'article',
          { className: 'cr__item' },
          el('div', { className: 'cr__line soft' }, person(auteur), ts > 0 && el('span', { text: dateLisible(ts) })),
          el('p', { dir: 'auto', text: texte }),
        ),
      ),
    ),
    section(
      'cr.actions',
      actions.length,
      actions.map(action => {
        // The minutes mark a missing deadline with null, the document model with 0. `metaAction`
        // expects the latter, hence the conversion; both lead to no deadline in the line.
        const meta = metaAction({ ...action, echeance: action.echeance ?? 0 });
        return el(
          'article',
          { className: 'cr__item cr__action', dataset: { etat: action.etat } },
          el(
            'div',
            { className: 'cr__line' },
            el('strong', { dir: 'auto', text: action.titre }),
            el('span', { className: 'cr__state', text: libelleEtat(action.etat) }),
          ),
          meta && el('p', { className: 'soft', text: meta }),
          action.details && el('p', { dir: 'auto', text: action.details }),
        );
      }),
    ),
    section(
      'cr.fichiers',
      fichiers.length,
      fichiers.map(({ nom, taille, auteur }) =>
        el(
          'div',
          { className: 'cr__line cr__file' },
          icon('file'),
          el('bdi', { className: 'cr__person', title: nom, text: nom }),
          el('span', { className: 'soft', text: joindre(fmtBytes(taille), auteur) }),
        ),
      ),
    ),
  ];
}
