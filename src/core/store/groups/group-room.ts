/** What the modules of signed groups remember between two changes; one for each `App`. */
import { isFoundedBy } from '../../groups/names.ts';
import { isAdmin, loweredAt, type Signed, versionsBefore } from '../../groups/precedence.ts';
import type { GroupRole, GroupState, Standing } from '../../groups/types.ts';
import type { ChatId, UserId } from '../../transport/protocol.ts';
import { Allowance } from '../limits.ts';
import { Queues } from '../queues.ts';
import type { Chat, DirectoryProfile } from '../types.ts';
import { DOUBTED, isHearsay } from './confirmation.ts';

/** The same version is not sent to the same person again within this time; after a few times, within twice as long each time. */
const ANSWERED = 5000;
const ANSWERED_MAX = 3_600_000;
const FEW = 5;
/** How long whoever made a conversation on this device may also say how it is ruled, and whose its documents are. */
const FOUNDING = 60_000;

/** How long what was written offline waits for that news: whoever is asked may be asleep. */
const NEWS_AWAITED = 60_000;

/** By then the admins have put right what a version has undone by mistake, each in his turn. */
export const CARRIED_OUT = 60_000;

/** So many versions of each group are remembered: after a restart those that its record has kept. */
const RECENT = 8;

/** A search for the version that a group has reached. */
export interface Pursuit {
  /** What showed that something is missing here. */
  wanted: Standing;
  asked: Set<UserId>;
  /** Who has said that he has it. */
  holders?: Set<UserId>;
  /** Where nothing shows that something is missing: who has said that he has nothing newer. */
  agreed?: Set<UserId>;
  attempts: number;
  timer?: ReturnType<typeof setTimeout>;
}

/** A version that was refused, and who has brought it: somebody else than its author, if anybody has. */
export interface Refused {
  fromId: UserId;
  etat: GroupState;
}

/** A message that names another version than this device holds. */
export interface Written {
  version: Signed;
  msgId: string;
  sentAt: number;
}

/** What an admin has decided of somebody, who is no member any more without a role, and when this device heard that it was undone. */
interface Sentence {
  role: GroupRole | null;
  reign: number;
  at: number;
  by: UserId;
}

export class GroupRoom {
  /** One queue for each group: a version is made or judged when the one before it is stored. */
  turns = new Queues();
  /** One queue for each group: the members get its versions in their order. */
  sendings = new Queues();
  /** What the directory said of people who are no contacts; null: it knows nobody of that id. */
  profiles = new Map<UserId, Promise<DirectoryProfile | null>>();
  /** By group; by group and person where somebody is asked who is not on its lists. */
  pursuits = new Map<string, Pursuit>();
  /** Whether the mailbox is being read after more than it keeps, until the groups' members are asked what it lacks. */
  isBehind = false;
  /** When it was read after such an absence. */
  backAt = 0;
  /** The documents that each group had before. */
  formerDocuments = new Map<ChatId, ReadonlySet<string>>();
  /** What people have sent who may have lost their roles meanwhile, by group and person: it is heard again when that is known. */
  doubtful = new Map<string, { chatId: ChatId; hear: (chat: Chat) => Promise<void> }>();
  /** Whose update made a conversation on this device, and when. */
  founders = new Map<ChatId, { id: UserId; at: number }>();
  /** The version on which the one held was made: another one that was made on it may be as good. */
  predecessors = new Map<ChatId, GroupState>();
  /** The last versions that this device has held or heard of: they show who has changed what. */
  recent = new Map<ChatId, GroupState[]>();
  /** The last version of each person that was refused after a long absence: it is judged again once others have been heard. */
  refused = new Map<ChatId, Map<UserId, Refused>>();
  /** The version that each former member has brought of a group where this device doubts what it holds. */
  brought = new Map<ChatId, Map<UserId, string | null | undefined>>();
  /** Whom an admin has put lower in a version that another one took the place of, by group and person: soon it is put right. */
  sentences = new Map<string, Sentence>();
  /** Who was away for long as well, and has asked for a group that this device doubts itself; and what he held by then. */
  askers = new Map<ChatId, Map<UserId, unknown>>();
  /** Whoever names the user in a group of which this device was told another class, without him; and the version that he has. */
  outsiders = new Map<ChatId, Map<UserId, string>>();
  /** When this device puts a group's state right. */
  amending = new Map<ChatId, ReturnType<typeof setTimeout>>();
  /** When this device hears once more whom somebody was to put lower by then. */
  pardons = new Map<ChatId, ReturnType<typeof setTimeout>>();
  /** When this device judges the last version of somebody for which the directory has not answered, by group and person. */
  unclear = new Map<string, ReturnType<typeof setTimeout>>();
  /** When this device tells others what it holds of a group, or asks them, if that has not come about by itself. */
  telling = new Map<ChatId, ReturnType<typeof setTimeout>>();
  /** When this device says once more that its user has left. */
  farewells = new Map<ChatId, ReturnType<typeof setTimeout>>();
  /** The version that an admin was told of: former applications do not ask for it. */
  told = new Map<ChatId, string>();
  /** Who wrote last on another version of a group than this device holds, and when that is looked at. */
  writers = new Map<ChatId, { last: Map<UserId, Written>; timer: ReturnType<typeof setTimeout> }>();
  /** How often a group's state is published once more because of somebody who no longer leads it. */
  reassertions = new Allowance(3, 60_000);
  /** The same where its signer is nobody whom the founder knows to have led it: others can invent such versions. */
  objections = new Allowance(3, 3_600_000);
  /** What the next change of the founder is to stand above where that was spent. */
  postponed = new Map<ChatId, Standing>();
  /** Groups whose founder's device has asked since its start what it may have forgotten, and who was a member then. */
  surveyed = new Map<ChatId, readonly UserId[]>();
  /** The version that each person was last sent in answer, or the date of the lists, by group and person. */
  answers = new Map<string, { version: string | number; at: number; times: number }>();
  /** People whose keys the directory is asked for because of what one person sends. */
  questions = new Allowance(5, 60_000);
  /** Searches that each person may set off. */
  searches = new Allowance(10, 60_000);
  /** Times that somebody is asked for the later version that his messages name. */
  claims = new Allowance(5, 3_600_000);
  /** Times that somebody who writes to a group is asked what a person has changed there whom the user has blocked. */
  deafness = new Allowance(1, 300_000);
  /** Libraries sent to someone who has an older one. */
  libraryAnswers = new Allowance(5, 60_000);
  /** The same because his documents find no room: two full lists that differ would answer each other. */
  fullLibraries = new Allowance(1, 60_000);
  /** Times that the user lists a group's documents anew because somebody has, or had, no room for some. */
  relistings = new Allowance(3, 3_600_000);
  /** Requests that someone makes again and that are passed on again. */
  repeatedRequests = new Allowance(1, 60_000);
  /** Requests that one person makes or brings and that are shown: the others only wait in the list. */
  shownRequests = new Allowance(20, 3_600_000);
  /** Notes of each contact who comes and goes, by group and contact, when whoever changes the group has used up his. */
  acquaintances = new Allowance(5, 3_600_000);
  /** Refusals of one person that are shown. */
  denials = new Allowance(1, 60_000);

  isFounding(chatId: ChatId, id: UserId): boolean {
    return this.founders.get(chatId)?.id === id && this.isNew(chatId);
  }

  /** Whether somebody has just told this device of a group. */
  isNew(chatId: ChatId): boolean {
    return Date.now() - (this.founders.get(chatId)?.at ?? 0) < FOUNDING;
  }

  /** Takes up what the record has kept of the versions before the one held, once after a restart. */
  recall({ id, state, former }: Pick<Chat, 'id' | 'state' | 'former'>): void {
    if (!state || !former?.length || this.recent.has(id)) return;
    const versions = versionsBefore(state, former);
    const base = versions.findLast(({ version }) => version !== state.version);
    this.recent.set(id, versions);
    if (base) this.predecessors.set(id, base);
  }

  /** Whom an admin has put lower, while his device, or that of somebody else who leads the group, is about to put that above the version held. */
  sentenceOn({ id: chatId, state }: Pick<Chat, 'id' | 'state'>, id: UserId): Sentence | undefined {
    const sentence = this.sentences.get(`${chatId} ${id}`);
    if (!sentence || !state || Date.now() - sentence.at > CARRIED_OUT || loweredAt(state, id) >= sentence.reign) return undefined;
    // Nobody need carry it out when whoever decided it has been put lower himself
    return isAdmin(state, sentence.by) ? sentence : undefined;
  }

  noteVersion(chatId: ChatId, state: GroupState): GroupState[] {
    const known = this.recent.get(chatId) ?? [];
    if (known.some(({ signature }) => signature === state.signature)) return known;
    const all = [...known, state].slice(-RECENT);
    this.recent.set(chatId, all);
    return all;
  }

  /** Whether this device still asks what has changed in a group while it was away. */
  mayLackNews(chatId: ChatId): boolean {
    return this.isBehind || this.pursuits.get(chatId)?.agreed !== undefined;
  }

  /** Whether somebody may have been removed while this device was away: anybody but the founder. */
  mayBeGone({ id, type, groupId, state, returned, lifetimes }: Chat, userId: UserId): boolean {
    if (type !== 'group' || (state ? state.owner === userId : isFoundedBy(groupId!, userId))) return false;
    const since = Math.max(this.backAt, returned?.at ?? 0, lifetimes?.since ?? 0);
    return this.isBehind || (this.mayLackNews(id) && Date.now() - since < DOUBTED);
  }

  /**
   * Whether what was written to a group offline stays here for now: somebody may have been removed longer ago than the mailbox tells. It is so
   * for a while after the return alone, however often the page is closed.
   */
  awaitsNews({ id, returned }: Pick<Chat, 'id' | 'returned'>): boolean {
    const isRecent = (at = 0) => Math.abs(Date.now() - at) < NEWS_AWAITED;
    return this.mayLackNews(id) && (isRecent(this.backAt) || isRecent(returned?.at));
  }

  /** Whether someone may be sent what this device holds of a group: not the same again and again, however often he asks. */
  mayAnswer({ id: chatId, state, setAt, isUnproven, returned, restored }: Pick<Chat, 'id'> & Partial<Chat>, id: UserId): boolean {
    if (isHearsay({ returned, restored })) return false;
    if (isUnproven && id !== state?.owner) return false; // he can judge it
    const key = `${chatId} ${id}`;
    const [version, now] = [state?.signature ?? setAt?.group ?? 0, Date.now()];
    const last = this.answers.get(key);
    const times = last?.version === version ? last.times : 0;
    if (times && now - last!.at < Math.min(ANSWERED_MAX, ANSWERED * 2 ** Math.max(0, times - FEW))) return false;
    this.answers.set(key, { version, at: now, times: times + 1 });
    return true;
  }

  /** Ends what would go on by itself. */
  stop(): void {
    for (const { timer } of this.pursuits.values()) clearTimeout(timer);
    this.pursuits.clear();
    for (const { timer } of this.writers.values()) clearTimeout(timer);
    this.writers.clear();
    for (const timers of [this.amending, this.telling, this.farewells, this.pardons, this.unclear]) {
      for (const timer of timers.values()) clearTimeout(timer);
      timers.clear();
    }
  }
}
