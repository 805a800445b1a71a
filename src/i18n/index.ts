// The whole dictionary: what every screen imports but the first one, which takes its texts from `first.ts`.
import { fr as account } from './account.ts';
import { fr as calls } from './calls.ts';
import { fr as conversation } from './conversation.ts';
import { fr as coordination } from './coordination.ts';
import { fr as documents } from './documents.ts';
import { fr as extras } from './extras.ts';
import { STRINGS } from './first.ts';
import { fr as groups } from './groups.ts';
import { fr as media } from './media.ts';
import { fr as profiles } from './profiles.ts';
import { fr as study } from './study.ts';

export * from './first.ts';

for (const room of [account, conversation, groups, calls, profiles, media, coordination, study, extras, documents]) {
  for (const [key, text] of Object.entries<string>(room)) STRINGS.fr.set(key, text);
}
