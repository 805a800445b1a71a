// The tools that several pages lead to. Their code comes when one is opened.
import type { ChatId } from '../../core/transport/protocol.ts';
import type { Ui } from './ui.ts';

export const openBookmarks = async (ui: Ui) => (await import('../extras/signets.ts')).ouvrirSignets(ui);
export const openCalendar = async (ui: Ui) => (await import('../study/calendrier.ts')).ouvrirCalendrier(ui);
export const openCards = async (ui: Ui) => (await import('../study/fiches.ts')).ouvrirFiches(ui);
export const openQuickReplies = async (ui: Ui) => (await import('../extras/modeles.ts')).ouvrirGestionModeles(ui);

// Those of a group

export const openLibrary = async (ui: Ui, chatId: ChatId) =>
  (await import('../groups/bibliotheque.ts')).openLibraryModal(ui, chatId);
export const openMemories = async (ui: Ui, chatId: ChatId) =>
  (await import('../extras/souvenirs.ts')).ouvrirSouvenirs(ui, chatId);
export const openQuizForm = async (ui: Ui, chatId: ChatId) => (await import('../study/quiz.ts')).ouvrirQuizModal(ui, chatId);
export const openTasks = async (ui: Ui, chatId: ChatId) => (await import('../coordination/taches.ts')).ouvrirTaches(ui, chatId);
export const openTimetable = async (ui: Ui, chatId: ChatId) =>
  (await import('../study/planning.ts')).ouvrirPlanningModal(ui, chatId);
