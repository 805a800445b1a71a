/** The one source of the terms version, for every screen and request of the client and for the server. */
export const LEGAL_VERSION = '1.1';
/** The day on which that version takes effect. */
export const LEGAL_DATE = '2026-11-18';

export type LegalDocument = 'cgu' | 'confidentialite' | 'mentions';

/** The public documents, in the order in which the application presents them. */
export const LEGAL_DOCUMENTS: readonly { cle: LegalDocument; fichier: string }[] = [
  { cle: 'cgu', fichier: 'cgu.html' },
  { cle: 'confidentialite', fichier: 'confidentialite.html' },
  { cle: 'mentions', fichier: 'mentions.html' },
];

/** The address of a document; the folder's own address for an unknown name. */
export function urlLegal(cle: string): string {
  return `/legal/${LEGAL_DOCUMENTS.find(document => document.cle === cle)?.fichier ?? ''}`;
}

/** "18 novembre 2026"; the text as given when it is no date. */
export function dateLegale(iso: string = LEGAL_DATE): string {
  try {
    return new Intl.DateTimeFormat('fr-FR', { day: 'numeric', month: 'long', year: 'numeric' }).format(
      new Date(`${iso}T12:00:00Z`),
    );
  } catch {
    // An invalid date cannot be formatted.
    return iso;
  }
}

/** Whether the recorded acceptance is of exactly the version in force ("1.10" is not "1.1"). */
export function consentementAJour(accepte: { version?: string } | null | undefined, courante: string = LEGAL_VERSION): boolean {
  return !!accepte?.version && accepte.version === courante;
}
