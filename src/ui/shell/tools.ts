// The tools that pages, menus and sheets lead to. Their code comes when one is opened.
import type { ChatId } from '../../core/transport/protocol.ts';
import type { Ui } from './ui.ts';
import { openLoaded } from './waiting.ts';

/**
 * The import starts with the call, not when this module loads, and openLoaded gets its promise
 * together with what to do with the module. A later call finds the module already loaded, as
 * import() keeps one instance of it. The paths are written out, so that the exports are
 * type-checked and a bundler can split the code.
 */
export const openBookmarks = (ui: Ui) => openLoaded(import('../extras/signets.ts'), ({ ouvrirSignets }) => ouvrirSignets(ui));
export const openCalendar = (ui: Ui) =>
  openLoaded(import('../study/calendrier.ts'), ({ ouvrirCalendrier }) => ouvrirCalendrier(ui));
export const openCards = (ui: Ui) => openLoaded(import('../study/fiches.ts'), ({ ouvrirFiches }) => ouvrirFiches(ui));
export const openQuickReplies = (ui: Ui) =>
  openLoaded(import('../extras/modeles.ts'), ({ ouvrirGestionModeles }) => ouvrirGestionModeles(ui));
export const openStatusAudience = (ui: Ui) =>
  openLoaded(import('../extras/status-form.ts'), ({ ouvrirStatutAudience }) => ouvrirStatutAudience(ui));

/** Everything that a conversation holds, in a window of its own. */
export const openGallery = (ui: Ui, chatId: ChatId) =>
  openLoaded(import('../media/galerie.ts'), ({ ouvrirGalerie }) => ouvrirGalerie(ui, chatId));

/** A tool of one group, as the group's own sheet and menu name it. */
export interface GroupTool {
  /**
   * Not unique: the poll and the quiz share one, and the deadline, the availability and the
   * meeting another.
   */
  icon: string;
  /** A key of the dictionary. */
  label: string;
  /**
   * What comes back is left unknown: callers can start a tool but not build on its result.
   */
  open: (ui: Ui, chatId: ChatId) => unknown;
}

/**
 * With satisfies, each entry is checked against GroupTool and the parameters of open get their
 * types from it, yet the exact keys are kept: GROUP_TOOLS.poll is known to exist, and a misspelt
 * key is a type error. Annotating the constant as a Record would lose that.
 */
export const GROUP_TOOLS = {
  library: {
    icon: 'book',
    label: 'library.title',
    // The chatId goes on as it came; nothing here looks whether it is a group's.
    open: (ui, chatId) => openLoaded(import('../groups/bibliotheque.ts'), ({ openLibraryModal }) => openLibraryModal(ui, chatId)),
  },
  memories: {
    icon: 'image',
    label: 'profile.souvenirs',
    open: (ui, chatId) => openLoaded(import('../extras/souvenirs.ts'), ({ ouvrirSouvenirs }) => ouvrirSouvenirs(ui, chatId)),
  },
  deadline: {
    icon: 'clock',
    label: 'echeance.menu',
    open: (ui, chatId) => openLoaded(import('../study/echeance.ts'), ({ openEcheanceModal }) => openEcheanceModal(ui, chatId)),
  },
  poll: {
    icon: 'checks',
    label: 'sondage.menu',
    open: (ui, chatId) =>
      openLoaded(import('../coordination/sondage.ts'), ({ openSondageModal }) => openSondageModal(ui, chatId)),
  },
  quiz: {
    icon: 'checks',
    label: 'quiz.menu',
    open: (ui, chatId) => openLoaded(import('../study/quiz.ts'), ({ ouvrirQuizModal }) => ouvrirQuizModal(ui, chatId)),
  },
  availability: {
    icon: 'clock',
    label: 'dispo.menu',
    open: (ui, chatId) =>
      openLoaded(import('../coordination/disponibilite.ts'), ({ ouvrirDisponibiliteModal }) =>
        ouvrirDisponibiliteModal(ui, chatId),
      ),
  },
  timetable: {
    icon: 'calendar',
    label: 'planning.menu',
    open: (ui, chatId) =>
      openLoaded(import('../study/planning.ts'), ({ ouvrirPlanningModal }) => ouvrirPlanningModal(ui, chatId)),
  },
  homework: {
    icon: 'flag',
    label: 'devoirs.menu',
    open: (ui, chatId) => openLoaded(import('../study/devoirs.ts'), ({ ouvrirDevoirModal }) => ouvrirDevoirModal(ui, chatId)),
  },
  cards: {
    icon: 'archive',
    label: 'paquets.share',
    // Another module than the one of openCards, which takes no conversation.
    open: (ui, chatId) => openLoaded(import('../study/paquets.ts'), ({ ouvrirPartagePaquet }) => ouvrirPartagePaquet(ui, chatId)),
  },
  tasks: {
    icon: 'check',
    label: 'taches.menu',
    open: (ui, chatId) => openLoaded(import('../coordination/taches.ts'), ({ ouvrirTaches }) => ouvrirTaches(ui, chatId)),
  },
  meeting: {
    icon: 'clock',
    label: 'reunions.menu',
    open: (ui, chatId) =>
      openLoaded(import('../coordination/reunions.ts'), ({ ouvrirReunionModal }) => ouvrirReunionModal(ui, chatId)),
  },
  announcement: {
    icon: 'bell',
    label: 'annonce.menu',
    open: (ui, chatId) => openLoaded(import('../groups/annonce.ts'), ({ openAnnonceModal }) => openAnnonceModal(ui, chatId)),
  },
} satisfies Record<string, GroupTool>;
