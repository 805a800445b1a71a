// The tools that pages, menus and sheets lead to. Their code comes when one is opened.
import type { ChatId } from '../../core/transport/protocol.ts';
import type { Ui } from './ui.ts';

export const openBookmarks = async (ui: Ui) => (await import('../extras/signets.ts')).ouvrirSignets(ui);
export const openCalendar = async (ui: Ui) => (await import('../study/calendrier.ts')).ouvrirCalendrier(ui);
export const openCards = async (ui: Ui) => (await import('../study/fiches.ts')).ouvrirFiches(ui);
export const openQuickReplies = async (ui: Ui) => (await import('../extras/modeles.ts')).ouvrirGestionModeles(ui);
export const openStatusAudience = async (ui: Ui) => (await import('../extras/status-form.ts')).ouvrirStatutAudience(ui);

/** A tool of one group, as the group's own sheet and menu name it. */
export interface GroupTool {
  icon: string;
  /** A key of the dictionary. */
  label: string;
  open: (ui: Ui, chatId: ChatId) => unknown;
}

export const GROUP_TOOLS = {
  library: {
    icon: 'book',
    label: 'library.title',
    open: async (ui, chatId) => (await import('../groups/bibliotheque.ts')).openLibraryModal(ui, chatId),
  },
  memories: {
    icon: 'image',
    label: 'profile.souvenirs',
    open: async (ui, chatId) => (await import('../extras/souvenirs.ts')).ouvrirSouvenirs(ui, chatId),
  },
  deadline: {
    icon: 'clock',
    label: 'echeance.menu',
    open: async (ui, chatId) => (await import('../study/echeance.ts')).openEcheanceModal(ui, chatId),
  },
  poll: {
    icon: 'checks',
    label: 'sondage.menu',
    open: async (ui, chatId) => (await import('../coordination/sondage.ts')).openSondageModal(ui, chatId),
  },
  quiz: {
    icon: 'checks',
    label: 'quiz.menu',
    open: async (ui, chatId) => (await import('../study/quiz.ts')).ouvrirQuizModal(ui, chatId),
  },
  availability: {
    icon: 'clock',
    label: 'dispo.menu',
    open: async (ui, chatId) => (await import('../coordination/disponibilite.ts')).ouvrirDisponibiliteModal(ui, chatId),
  },
  timetable: {
    icon: 'calendar',
    label: 'planning.menu',
    open: async (ui, chatId) => (await import('../study/planning.ts')).ouvrirPlanningModal(ui, chatId),
  },
  homework: {
    icon: 'flag',
    label: 'devoirs.menu',
    open: async (ui, chatId) => (await import('../study/devoirs.ts')).ouvrirDevoirModal(ui, chatId),
  },
  cards: {
    icon: 'archive',
    label: 'paquets.share',
    open: async (ui, chatId) => (await import('../study/paquets.ts')).ouvrirPartagePaquet(ui, chatId),
  },
  tasks: {
    icon: 'check',
    label: 'taches.menu',
    open: async (ui, chatId) => (await import('../coordination/taches.ts')).ouvrirTaches(ui, chatId),
  },
  meeting: {
    icon: 'clock',
    label: 'reunions.menu',
    open: async (ui, chatId) => (await import('../coordination/reunions.ts')).ouvrirReunionModal(ui, chatId),
  },
  announcement: {
    icon: 'bell',
    label: 'annonce.menu',
    open: async (ui, chatId) => (await import('../groups/annonce.ts')).openAnnonceModal(ui, chatId),
  },
} satisfies Record<string, GroupTool>;
