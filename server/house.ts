// What the parts of the server share, and what a client is told of it.
import { LEGAL_VERSION } from '../src/core/account/legal.ts';
import { APP_BUILD } from '../src/core/transport/protocol.ts';
import { publishedApk } from './apk.ts';
import type { Blobs } from './blobs.ts';
import type { Database } from './database.ts';
import type { Links } from './links.ts';
import type { Mailbox } from './mailbox.ts';
import type { Pushes } from './push.ts';
import type { Settings } from './settings.ts';
import type { Turns } from './turns.ts';
import type { Wake } from './wake.ts';

/** What all parts of the server share. */
export interface House {
  settings: Settings;
  db: Database;
  links: Links;
  mailbox: Mailbox;
  blobs: Blobs;
  turns: Turns;
  pushes: Pushes;
  wake: Wake;
}

/** What a client has to know of this server. ICE entries may hold a password, so they are for accounts only. */
export function configuration({ settings }: House, signedIn: boolean): object {
  const { data, iceServers, invites, publicUrl, push } = settings;
  return {
    ...(signedIn && { iceServers }),
    turn: iceServers.some(server => [server.urls].flat().some(url => /^turns?:/.test(url))),
    push,
    version: APP_BUILD,
    publicUrl,
    android: publishedApk(data),
    legal: { termsVersion: LEGAL_VERSION },
    registration: invites.length ? 'invite' : 'open',
  };
}
