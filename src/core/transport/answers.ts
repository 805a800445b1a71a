/**
 * What the server answers. Its routes return these types and the client asks for them, so that nobody reads a field that is never
 * sent; optional is what an older server leaves out.
 */
import type { LinkedDevice, PasskeyEntry, VaultInfo } from '../store/types.ts';
import type { PasskeyWrap } from './crypto.ts';
import type { ServerConfig, ServerProfile, TermsAcceptance } from './net.ts';
import type { UserId } from './protocol.ts';

/** To keys that have an account, or have just got one. */
export interface Admission {
  id: UserId;
  token: string;
  profile?: ServerProfile;
  terms?: TermsAcceptance | null;
}
export interface Conditions {
  legal?: ServerConfig['legal'];
  terms?: TermsAcceptance | null;
}
/** `GET /me` */
export interface OwnAccount extends ServerProfile, Conditions {
  vault?: VaultInfo | null;
}
/** After a removal, with the token that takes the place of all former ones. */
export interface Devices {
  devices?: LinkedDevice[];
  token?: string;
}
export interface Passkeys {
  passkeys: PasskeyEntry[];
}
/** Byte values, here and below, in base64url. */
export interface PasskeyChallenge {
  challenge: string;
  rpId: string;
}
export interface PasskeyEnrolment extends PasskeyChallenge {
  user: { id: string; name: string; displayName: string };
  excludeCredentials?: string[];
}
export interface PasskeyAdmission extends Pick<Admission, 'id' | 'token'> {
  passkey?: { wrap?: PasskeyWrap };
}
/** What a link's card says. Nothing at all when the page could not be read. */
export interface Preview {
  titre?: string;
  description?: string;
  domaine?: string;
}
export interface TranslationOffer {
  disponible: boolean;
  langues: string[];
}
export interface PushTrial {
  sent: boolean;
  reason?: 'not_subscribed' | 'push_refused';
}
