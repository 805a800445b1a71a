// Requests to addresses that strangers have named: none reaches a machine inside the network.
import { Resolver } from 'node:dns/promises';
import { request as http, type IncomingMessage, type RequestOptions } from 'node:http';
import { request as https } from 'node:https';
import type { LookupFunction } from 'node:net';
import { networkInterfaces } from 'node:os';
import { RequestFilteringHttpAgent, RequestFilteringHttpsAgent } from 'request-filtering-agent';

const ADDRESS_MAX = 2048;
const RESOLVE_TIME = 2_000;

export interface PublicRequest extends Pick<RequestOptions, 'method' | 'headers' | 'signal'> {
  body?: string | Buffer;
  /** For a site on one's own machine, which only a test names: how its name resolves, and which address and port are let through. */
  own?: { lookup: LookupFunction; address: string; port: number };
}

/** `dns.lookup` would hold the few threads that also read and write file blocks. */
const lookup: LookupFunction = (host, { all }, answer) => {
  const resolver = new Resolver({ timeout: RESOLVE_TIME, tries: 1 });
  const found = [resolver.resolve4(host), resolver.resolve6(host)].map((addresses, index) =>
    addresses.then(
      list => list.map(address => ({ address, family: index ? 6 : 4 })),
      () => [],
    ),
  );
  Promise.all(found).then(lists => {
    const addresses = lists.flat();
    const [first] = addresses;
    if (!first) answer(Object.assign(new Error(`${host} has no address`), { code: 'ENOTFOUND' }), '');
    else if (all) answer(null, addresses);
    else answer(null, first.address, first.family);
  });
};

/** An address that strangers may have this server ask: the web's own ports, and nobody's name or password. */
export function publicUrl(address: unknown, base?: URL): URL | null {
  if (typeof address !== 'string' || address.length > ADDRESS_MAX || !URL.canParse(address, base)) return null;
  const url = new URL(address, base);
  url.hash = '';
  const sound = /^https?:$/.test(url.protocol) && !url.port && !url.username && !url.password && url.href.length <= ADDRESS_MAX;
  return sound ? url : null;
}

/**
 * Asks a machine that a stranger has named, and only a public one: the address that is really connected to is judged,
 * whatever its name says or says the next time. Redirects are left to the caller, who comes back here with each.
 */
export function publicRequest(address: URL, { body, own, ...options }: PublicRequest = {}): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    const url = publicUrl(address.href);
    if (!url) throw new TypeError('not a public address');
    // Each by itself: the agent compares a range with addresses of its own family only.
    const ours = Object.values(networkInterfaces()).flatMap(list => list?.map(({ address }) => address) ?? []);
    const filter = { denyIPAddressList: ours, allowIPAddressList: own ? [own.address] : [] };
    const plain = url.protocol === 'http:';
    const agent = plain ? new RequestFilteringHttpAgent(filter) : new RequestFilteringHttpsAgent(filter);
    const request = (plain ? http : https)(url, { lookup, ...own, ...options, agent });
    request.once('response', resolve).once('error', reject).end(body);
  });
}
