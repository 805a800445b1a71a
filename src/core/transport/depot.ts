import type { ChatId } from './protocol.ts';

export interface DepositManifest {
  id: string;
  taille: number;
  tailleBloc: number;
  nbBlocs: number;
  sha256: string;
  cle: string;
}
export interface DepositJob extends DepositManifest {
  attachmentId: string;
  chatId: ChatId;
  msgId: string | null;
  nom: string;
  mime: string;
  classe?: 'depot' | 'bibliotheque'; // sending jobs
  blocs?: number[]; // sending jobs
  sens?: 'reception';
  morceaux?: Record<number, Blob | Uint8Array>;
  economie?: boolean; // receiving jobs
  etat: 'attente' | 'envoi' | 'pret' | 'erreur' | 'recu';
  erreur?: string | null;
  cree: number;
  tentatives?: number;
}
