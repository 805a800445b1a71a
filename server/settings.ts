// The settings, as the environment names them.
import { readFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { createSecureContext } from 'node:tls';
import type { IceServerEntry } from '../src/core/transport/net.ts';
import { Unusable } from './trouble.ts';

export interface Settings {
  port: number;
  host: string;
  data: string;
  invites: string[];
  publicUrl: string | undefined;
  iceServers: IceServerEntry[];
  tls: { key: Buffer; cert: Buffer } | null;
  push: boolean;
  /** The push service may stand on this machine or network, and speak plain http. */
  pushLocal: boolean;
  /** Where texts are translated, and the key that the service asks for; null without such a service. */
  translation: { url: URL; key: string | undefined } | null;
}

function iceServers(text: string): IceServerEntry[] {
  try {
    const list = JSON.parse(text);
    if (Array.isArray(list) && list.every(server => server && [server.urls].flat().every(url => typeof url === 'string')))
      return list;
  } catch {
    // Not JSON: told below.
  }
  throw new Unusable('KELVA_ICE must be a JSON list of ICE servers, for instance [{"urls":"stun:stun.example.org"}].');
}

function file(name: string, path: string): Buffer {
  try {
    return readFileSync(path);
  } catch (error) {
    throw new Unusable(`${name} can't be read: ${(error as Error).message}`);
  }
}

function certificate(keyPath: string, certPath: string): { key: Buffer; cert: Buffer } {
  const tls = { key: file('KELVO_TLS_KEY', keyPath), cert: file('KELVO_TLS_CERT', certPath) };
  try {
    createSecureContext(tls);
    return tls;
  } catch (error) {
    throw new Unusable(
      `KELVO_TLS_KEY and KELVO_TLS_CERT must name a private key and its certificate, both PEM: ${(error as Error).message}`,
    );
  }
}

function translation({ KELVA_TRANSLATE_URL: address, KELVA_TRANSLATE_KEY: key }: NodeJS.ProcessEnv): Settings['translation'] {
  if (!address) return null;
  const url = URL.parse(address.replace(/\/*$/, '/translate'));
  // Neither is repeated: the address may hold a password.
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password)
    throw new Unusable(
      'KELVA_TRANSLATE_URL must be an address like http://localhost:5000, without a password: a key belongs in KELVA_TRANSLATE_KEY.',
    );
  return { url, key: key || undefined };
}

export function readSettings(environment: NodeJS.ProcessEnv): Settings {
  const port = Number(environment.PORT || 8080);
  if (!Number.isInteger(port) || port < 0 || port > 65_535)
    throw new Unusable(`PORT must be a port number, not "${environment.PORT}".`);
  const { KELVO_TLS_KEY: key, KELVO_TLS_CERT: cert } = environment;
  if (!key !== !cert)
    throw new Unusable('KELVO_TLS_KEY and KELVO_TLS_CERT belong together: with one alone nothing would be encrypted.');
  return {
    port,
    host: environment.HOST || '127.0.0.1',
    data: resolve(environment.KELVA_DATA || 'data'),
    invites: (environment.KELVA_INVITES ?? '')
      .split(',')
      .map(code => code.trim())
      .filter(Boolean),
    publicUrl: environment.KELVA_PUBLIC_URL || undefined,
    iceServers: iceServers(environment.KELVA_ICE || '[]'),
    tls: key && cert ? certificate(key, cert) : null,
    push: environment.KELVO_PUSH !== '0',
    pushLocal: environment.KELVA_PUSH_LOCAL === '1',
    translation: translation(environment),
  };
}
