/** Minutes as files: a page that opens without the application, and a Markdown text. Every value in them comes from messages. */

import type { Presence } from '../../core/coordination/reunions.ts';
import { t } from '../../i18n/index.ts';
import { escapeHtml } from '../kit/dom.ts';
import { aplatir, horodatage, type ModeleDocument, normaliserModele } from './minutes-model.ts';

/**
 * French whatever the language of the application, like the page's `lang`. No time zone is given,
 * so dates follow the device that makes the file.
 */
const FORMAT_DATE_HEURE = new Intl.DateTimeFormat('fr-FR', {
  weekday: 'short',
  day: 'numeric',
  month: 'short',
  hour: '2-digit',
  minute: '2-digit',
});
const FORMAT_JOUR = new Intl.DateTimeFormat('fr-FR', { day: 'numeric', month: 'long', year: 'numeric' });

/**
 * Gives the empty text for whatever is not a usable time, which `joindre` then leaves out. The
 * second test is needed because `format` throws on an invalid date: safe integers go up to about
 * 9.007e15, but a `Date` ends at 8.64e15.
 */
function lisible(valeur: unknown, format: Intl.DateTimeFormat): string {
  // Some safe integers lie beyond the calendar
  return horodatage(valeur) && !Number.isNaN(new Date(valeur).getTime()) ? format.format(valeur) : '';
}
export const dateLisible = (valeur: unknown): string => lisible(valeur, FORMAT_DATE_HEURE);
const jourLisible = (valeur: unknown): string => lisible(valeur, FORMAT_JOUR);

/**
 * Empty pieces vanish with their separator: `joindre('', '30 min')` is "30 min", with no dot
 * before it. Callers rely on this and pass the empty text for what is missing.
 */
export const joindre = (...pieces: string[]): string => pieces.filter(Boolean).join(' · ');

/**
 * Steps of 1024, with a decimal where it tells something: 1536 gives "1.5 Ko", 20480 gives "20
 * Ko", 1572864 gives "1.5 Mo". A negative or non-finite size gives the empty text.
 */
export function tailleLisible(taille: unknown): string {
  if (!Number.isFinite(taille) || (taille as number) < 0) return '';
  const octets = taille as number;
  if (octets < 1024) return `${Math.round(octets)} o`;
  // 10240 bytes are 10 Ko; from there on the decimal is dropped.
  if (octets < 1024 ** 2) return `${(octets / 1024).toFixed(octets < 10_240 ? 1 : 0)} Ko`;
  if (octets < 1024 ** 3) return `${(octets / 1024 ** 2).toFixed(1)} Mo`;
  return `${(octets / 1024 ** 3).toFixed(2)} Go`;
}

/**
 * Maps the stored value, in the singular, to the plural label that also heads the counts. A value
 * outside the map falls back to `cr.aucune`.
 */
const PRESENCE_KEYS = { present: 'reunions.presents', retard: 'reunions.retards', absent: 'reunions.absents' };
export const libellePresence = (presence: Presence): string => t(PRESENCE_KEYS[presence] ?? 'cr.aucune');
/**
 * The state is part of the translation key, so a new state needs an entry of its own under
 * `taches.etat`.
 */
export const libelleEtat = (etat: string): string => t(`taches.etat.${etat}`);

type Action = ModeleDocument['actions'][number];

/** Who has it to do, until when, how much it matters. */
export const metaAction = ({ assigne, echeance, priorite, enRetard }: Action): string =>
  joindre(
    assigne && t('taches.assigneA', { nom: assigne }),
    echeance ? t('taches.echeanceLabel', { date: jourLisible(echeance) }) : '',
    priorite && t(`taches.priorite.${priorite}`),
    enRetard ? t('taches.enRetard') : '',
  );

/**
 * Zeros are written out too: once there is a presence section, it has its three counts, and
 * `joindre` drops none of them.
 */
export const comptesPresence = ({ presents, retards, absents }: ModeleDocument['presences']): string[] => [
  `${t('reunions.presents')} : ${presents}`,
  `${t('reunions.retards')} : ${retards}`,
  `${t('reunions.absents')} : ${absents}`,
];

const ligneReunion = ({ quand, dureeMin }: { quand: number; dureeMin: number }) => joindre(dateLisible(quand), `${dureeMin} min`);
const genereLe = (modele: ModeleDocument) => t('cr.genereLe', { date: dateLisible(modele.genereLe) });

// ---- File name

function jourLocal(instant: number): string {
  // An instant beyond the calendar would put "NaN" in the file name, so today stands in for it.
  const at = new Date(instant);
  const day = Number.isNaN(at.getTime()) ? new Date() : at;
  const two = (value: number) => String(value).padStart(2, '0');
  // The local day, which near midnight can differ from the UTC day that `toISOString` would give.
  // Months count from 0, hence the 1; 5 March 2024 gives "2024-03-05".
  return `${String(day.getFullYear()).padStart(4, '0')}-${two(day.getMonth() + 1)}-${two(day.getDate())}`;
}

/**
 * Turns a title into the middle part of a file name. The default title is taken off first, as the
 * name already starts with `compte-rendu`: what `titreParDefaut` made for a chat "Projet A/B"
 * leaves "Projet-A-B".
 */
function baseFichier(titre: string): string {
  const word = t('cr.titreDefaut');
  const base = titre.startsWith(word) ? titre.slice(word.length).replace(/^[\s—–·:|,-]+/, '') : titre;
  // The order matters. Forbidden characters and spaces become dashes first, then runs of dashes
  // shrink to one, so that at most one is left at either end for the last step. "a / b" goes
  // through "a - b" and "a---b" to "a-b".
  const safe = base
    // biome-ignore lint/suspicious/noControlCharactersInRegex: file systems refuse them
    .replace(/[\\/:*?"<>|\u0000-\u001f\u007f]/g, '-')
    .replace(/\s+/g, '-')
    .replace(/-+/g, '-')
    .replace(/^-|-$/g, '');
  // A title that is the default alone, or made of nothing but forbidden characters, leaves an
  // empty text here, hence the fallback.
  return safe.slice(0, 60) || 'conversation';
}

/**
 * The day is that of the minutes, so files of one conversation made on different days have
 * different names; two made on the same day share one.
 */
const nomFichier = ({ titre, genereLe: instant }: ModeleDocument, extension: 'html' | 'md') =>
  `kelvo-compte-rendu-${baseFichier(titre)}-${jourLocal(instant)}.${extension}`;

// ---- HTML

const STYLE = `
  :root { color-scheme: light dark; --texte: #1c1c1e; --fond: #ffffff; --doux: #6b6b6b; --bord: rgba(128, 128, 128, 0.22);
    --accent: #07a854; --attention: #c47f00; --danger: #c0392b; }
  @media screen and (prefers-color-scheme: dark) { /* paper is white */
    :root { --texte: #e9e9ea; --fond: #171718; --doux: #9a9a9d; --bord: rgba(255, 255, 255, 0.16);
      --accent: #2fd27d; --attention: #f0b429; --danger: #ff8a80; }
  }
  * { box-sizing: border-box; }
  body { max-width: 780px; margin: 0 auto; padding: 32px 20px; background: var(--fond); color: var(--texte);
    font: 15px/1.55 system-ui, -apple-system, "Segoe UI", Roboto, sans-serif; }
  h1 { margin: 0; font-size: 22px; line-height: 1.3; }
  h2 { margin: 0 0 8px; font-size: 14.5px; }
  h1, li, p, span, strong { overflow-wrap: anywhere; }
  p { margin: 0; }
  ol, ul { margin: 0; padding-left: 27px; }
  .meta, .bilan, .details, footer, article header { color: var(--doux); font-size: 13px; }
  .avertissement { margin: 16px 0; padding: 10px 12px; border-left: 3px solid var(--attention);
    background: rgba(229, 164, 60, 0.12); font-size: 13px; }
  section { padding: 16px 0; border-bottom: 1px solid var(--bord); }
  section:last-child { border-bottom: 0; }
  .personnes { display: flex; flex-wrap: wrap; gap: 6px; padding: 0; list-style: none; }
  .personnes li { padding: 2px 10px; border: 1px solid var(--bord); border-radius: 999px; font-size: 13px; }
  .presence, .fichier, article header { display: flex; gap: 12px; justify-content: space-between; }
  .etat, time { flex: none; white-space: nowrap; }
  .presence .etat { font-weight: 700; }
  .presence[data-presence="present"] .etat { color: var(--accent); }
  .presence[data-presence="retard"] .etat { color: var(--attention); }
  .presence[data-presence="absent"] .etat { color: var(--danger); }
  article > * + *, .bilan + .presence { margin-top: 4px; }
  article { margin-top: 8px; padding: 10px 12px; border: 1px solid var(--bord); border-radius: 10px; }
  .decision header { font-size: 0; } /* spread over the line, its parts need no dot between them */
  .decision header > * { font-size: 13px; }
  .action { border-left: 3px solid var(--attention); }
  .action[data-etat="en-cours"] { border-left-color: #2b7de9; }
  .action[data-etat="termine"] { border-left-color: var(--accent); }
  .action .titre { color: var(--texte); font-size: 15px; font-weight: 700; }
  .fichiers { padding: 0; list-style: none; }
  .fichier .nom { font-weight: 700; }
  footer { margin-top: 16px; font-size: 12px; }
  @media print {
    :root { color-scheme: light; }
    body { max-width: none; margin: 0; padding: 0; }
    section, article { break-inside: avoid; }
  }
`;

/** Escaped, with its line breaks kept. */
const texteHtml = (valeur: string) => escapeHtml(valeur).replace(/\r?\n/g, '<br>');

/** A section that stands only where it has content. */
const sectionHtml = (cle: string, lines: string[]) =>
  lines.length
    ? `    <section>\n      <h2>${escapeHtml(t(cle))}</h2>\n${lines.map(line => `      ${line}\n`).join('')}    </section>\n`
    : '';

/**
 * Makes the whole list a single line for `sectionHtml`. No items must give no line at all: an
 * empty pair of tags would count as content and bring up a heading with nothing under it.
 */
const list = (open: string, close: string, items: string[]) => (items.length ? [`${open}${items.join('')}${close}`] : []);

/**
 * The helpers below escape each value as they place it in markup, because nothing is escaped after
 * the pieces are joined. A new field has to go through `escapeHtml` or `texteHtml` right where it
 * is inserted.
 */
function sectionsHtml({ reunion, participants, presences, ordreDuJour, decisions, actions, fichiers }: ModeleDocument): string {
  const item = (value: string) => `<li>${escapeHtml(value)}</li>`;
  // `data-presence` holds the raw value, since the style sheet picks the colour by it; the reader
  // sees the translated label.
  const presence = (one: (typeof presences.liste)[number]) =>
    `<div class="presence" data-presence="${escapeHtml(one.presence)}"><span>${escapeHtml(one.auteur)}</span> ` +
    `<span class="etat">${escapeHtml(libellePresence(one.presence))}</span></div>`;
  // `joindre` gets finished markup here, so both parts are escaped before it, and a missing author
  // or time takes its tag along. A `ts` of 0 means no time: `dateLisible(0)` would print a date in
  // 1970, or the last day of 1969.
  const decision = ({ auteur, ts, texte }: (typeof decisions)[number]) => {
    const header = joindre(
      auteur && `<strong>${escapeHtml(auteur)}</strong>`,
      ts > 0 ? `<time>${escapeHtml(dateLisible(ts))}</time>` : '',
    );
    return `<article class="decision"><header>${header}</header><p>${texteHtml(texte)}</p></article>`;
  };
  // The `&&` inside the template works because `meta` and `details` are texts: when empty they
  // print nothing. With undefined or false, that word would appear in the page.
  const action = (one: Action) => {
    const meta = metaAction(one);
    return (
      `<article class="action" data-etat="${escapeHtml(one.etat)}"><header><span class="titre">${escapeHtml(one.titre)}</span> ` +
      `<span class="entete"><span class="etat">${escapeHtml(libelleEtat(one.etat))}</span></span></header>` +
      `${meta && `<p class="meta">${escapeHtml(meta)}</p>`}` +
      `${one.details && `<p class="details">${texteHtml(one.details)}</p>`}</article>`
    );
  };
  // Size and author share one span, which is left out when both are empty.
  const fichier = ({ nom, taille, auteur }: (typeof fichiers)[number]) => {
    const details = joindre(tailleLisible(taille), auteur);
    return `<li class="fichier"><span class="nom">${escapeHtml(nom)}</span>${details && ` <span class="details">${escapeHtml(details)}</span>`}</li>`;
  };
  // A section without lines is the empty text, so joining leaves no gap. Presences go by `total`
  // and not by the list: minutes that give only counts still get their line of totals, with no
  // names under it.
  return [
    sectionHtml('cr.reunion', reunion ? [`<p class="bilan">${escapeHtml(ligneReunion(reunion))}</p>`] : []),
    sectionHtml('cr.participants', list('<ul class="personnes">', '</ul>', participants.map(item))),
    sectionHtml(
      'cr.presences',
      presences.total
        ? [`<p class="bilan">${escapeHtml(joindre(...comptesPresence(presences)))}</p>`, ...presences.liste.map(presence)]
        : [],
    ),
    sectionHtml('cr.ordreDuJour', list('<ol>', '</ol>', ordreDuJour.map(item))),
    sectionHtml('cr.decisions', decisions.map(decision)),
    sectionHtml('cr.actions', actions.map(action)),
    sectionHtml('cr.fichiers', list('<ul class="fichiers">', '</ul>', fichiers.map(fichier))),
  ].join('');
}

/**
 * The style is written into the page, which is why the file needs no other to be shown. It goes in
 * unescaped, being a constant of this file; the title appears twice and is escaped in both places.
 */
const documentHtml = (modele: ModeleDocument) => `<!DOCTYPE html>
<html lang="fr">
<head>
  <meta charset="utf-8">
  <meta name="viewport" content="width=device-width, initial-scale=1">
  <meta name="generator" content="Kelvo">
  <title>Kelvo — ${escapeHtml(modele.titre)}</title>
  <style>${STYLE}</style>
</head>
<body>
  <header>
    <h1>${escapeHtml(modele.titre)}</h1>
    <p class="meta">${escapeHtml(t('cr.sousTitre'))}</p>
  </header>
  <p class="avertissement">${escapeHtml(t('cr.warning'))}</p>
  <main>
${sectionsHtml(modele)}  </main>
  <footer>${escapeHtml(genereLe(modele))}</footer>
</body>
</html>
`;

/** The minutes as a page of their own. */
export function compteRenduHtml(valeur: unknown): { nom: string; html: string } {
  // Accepts anything, the model of the preview included. The name and the page are made from the
  // same normalised model, so that a missing time, replaced by the present one, is the same in
  // both.
  const modele = normaliserModele(valeur);
  return { nom: nomFichier(modele, 'html'), html: documentHtml(modele) };
}

// ---- Markdown

/** The minutes as a Markdown text, a line for each thing. */
export function compteRenduMarkdown(valeur: unknown): { nom: string; markdown: string } {
  // Same entry as for the page: after this line the fields have their types and limits, and the
  // code below checks for emptiness only.
  const modele = normaliserModele(valeur);
  const { reunion, participants, presences, ordreDuJour, decisions, actions, fichiers } = modele;
  // The closing empty text becomes the blank line between sections. Without lines nothing is
  // given, not even the heading. The title is flattened because a line break would end the heading
  // early.
  const section = (cle: string, lines: string[]) => (lines.length ? [`## ${aplatir(t(cle))}`, ...lines, ''] : []);
  // A line break inside a value would end the list item or start another block, hence the
  // flattening, here as in the other lines below.
  const item = (value: string) => `- ${aplatir(value)}`;
  // One entry for each line of the file. The empty texts around the title, the warning and the
  // time keep them from running into one paragraph.
  const lines = [
    ...[`# ${aplatir(modele.titre)}`, '', `> ${aplatir(t('cr.warning'))}`, '', aplatir(genereLe(modele)), ''],
    ...section('cr.reunion', reunion ? [item(ligneReunion(reunion))] : []),
    ...section('cr.participants', participants.map(item)),
    ...section(
      'cr.presences',
      presences.total
        ? [
            ...comptesPresence(presences).map(item),
            ...presences.liste.map(({ auteur, presence }) => `- ${aplatir(auteur)} — ${aplatir(libellePresence(presence))}`),
          ]
        : [],
    ),
    ...section('cr.ordreDuJour', ordreDuJour.map(item)),
    ...section(
      'cr.decisions',
      decisions.map(({ auteur, ts, texte }) => {
        // With an author and a time the line reads "- **Moi** · date : text"; with neither, the
        // colon goes as well and "- text" is left.
        const header = joindre(auteur && `**${aplatir(auteur)}**`, ts > 0 ? dateLisible(ts) : '');
        return `- ${header && `${header} : `}${aplatir(texte)}`;
      }),
    ),
    ...section(
      'cr.actions',
      actions.flatMap(one => {
        // Up to two lines under the task, for the assignment and for the details. The two spaces
        // nest them in its item; details of several lines are flattened into one, unlike in the
        // HTML page.
        const more = [metaAction(one), one.details].filter(Boolean).map(line => `  - ${aplatir(line)}`);
        return [`- **${aplatir(one.titre)}** — ${aplatir(libelleEtat(one.etat))}`, ...more];
      }),
    ),
    ...section(
      'cr.fichiers',
      fichiers.map(({ nom, taille, auteur }) => {
        // As in the HTML page, the dash before the details goes with them when there are none.
        const details = joindre(tailleLisible(taille), auteur);
        return `- ${aplatir(nom)}${details && ` — ${aplatir(details)}`}`;
      }),
    ),
  ];
  // Runs of blank lines shrink to one and the blank line of the last section is cut off, so the
  // text ends in a single line break.
  return {
    nom: nomFichier(modele, 'md'),
    markdown: `${lines
      .join('\n')
      .replace(/\n{3,}/g, '\n\n')
      .trimEnd()}\n`,
  };
}
