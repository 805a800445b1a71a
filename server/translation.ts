// Has messages translated by a service of the operator, where there is one.
import type { FastifyInstance } from 'fastify';
import type { TranslationOffer } from '../src/core/transport/answers.ts';
import { fieldsOf, Quota, Refusal } from './border.ts';
import type { House } from './house.ts';
import type { Settings } from './settings.ts';
import { log, Unusable } from './trouble.ts';

/** Clients wait for twice as long. */
const TIME = 15_000;
const TEXT_MAX = 500;
/** No translation of such a text is as long. */
const ANSWER_MAX = 10_000;
const LANGUAGES = ['fr', 'en'];

/** What the operator learns of a failure. The service's own message may repeat the text. */
const fail = (what: string): Refusal => {
  log(new Unusable(`The translation service ${what}.`));
  return new Refusal(502, 'translation_failed');
};

/** Has the operator's service translate a text. It learns the text and the two languages, not who asks. */
async function translate(service: NonNullable<Settings['translation']>, q: string, source: string, target: string) {
  const response = await fetch(service.url, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ q, source, target, format: 'text', api_key: service.key }),
    // It would take the text where the operator has not sent it.
    redirect: 'manual',
    signal: AbortSignal.timeout(TIME),
  }).catch(() => null);
  if (!response) throw fail('does not answer');
  if (!response.ok) {
    void response.body?.cancel().catch(() => {});
    throw fail(`answered with status ${response.status}`);
  }
  const answer = fieldsOf(await response.json().catch(() => null)).translatedText;
  const texte = typeof answer === 'string' ? answer.trim() : '';
  if (!texte || texte.length > ANSWER_MAX) throw fail('answered without a translation');
  return { texte };
}

export function translationRoutes(app: FastifyInstance, { settings: { translation } }: House): void {
  const quota = new Quota(30, 60_000);
  app.get(
    '/traduire',
    async (): Promise<TranslationOffer> => ({ disponible: !!translation, langues: translation ? LANGUAGES : [] }),
  );
  app.post('/traduire', async ({ body, session }) => {
    const { texte, de, vers } = fieldsOf(body);
    const q = typeof texte === 'string' ? texte.trim() : '';
    const isPair = LANGUAGES.includes(de as string) && LANGUAGES.includes(vers as string) && de !== vers;
    if (!q || q.length > TEXT_MAX || !isPair) throw new Refusal(400, 'bad_request');
    if (!translation) throw new Refusal(501, 'translation_absent');
    const retryAfter = quota.take(session.account);
    if (retryAfter) throw new Refusal(429, 'rate_limited', { retryAfter });
    return translate(translation, q, de as string, vers as string);
  });
}
