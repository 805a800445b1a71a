// Brings the conversation in the page's telephone to life. Without this script, and where no movement is wanted, it stays as written.

const TEXTS = [
  'Tu utilises déjà Kelva\u00a0?',
  'Oui, chiffré de bout en bout 🔒',
  'Ça marche, demain au campus.',
  'Je t’envoie l’adresse 📍',
];

const BUBBLES_MAX = 4;
const PAUSE = 1700;
/** More of it while nobody looks. */
const HIDDEN_PAUSE = 1400;
const TYPING = 1200;
const READING = 3600;
/** A little longer than the animation of `is-leaving`. */
const LEAVING = 320;
const RISING = { duration: 220, easing: 'ease-out' };

const wait = (time: number) => new Promise(resolve => setTimeout(resolve, time));

function bubble(className: string, ...content: (Node | string)[]): HTMLElement {
  const element = document.createElement('p');
  element.className = `bubble ${className}`;
  element.append(...content);
  return element;
}

const dot = () => document.createElement('i');

/** Adds a bubble below the others, which make room for it. */
function append(chat: HTMLElement, added: HTMLElement): void {
  const others = [...chat.children];
  const before = others.at(-1)?.getBoundingClientRect().top ?? 0;
  chat.append(added);
  const rise = before - (others.at(-1)?.getBoundingClientRect().top ?? 0);
  for (const other of others) other.animate({ transform: [`translateY(${rise}px)`, 'none'] }, RISING);
}

async function converse(chat: HTMLElement): Promise<never> {
  for (let next = 0; ; ) {
    await wait(PAUSE);
    if (document.hidden) {
      await wait(HIDDEN_PAUSE);
      continue;
    }
    const typing = bubble('bubble--typing', dot(), dot(), dot());
    typing.ariaHidden = 'true';
    append(chat, typing);
    await wait(TYPING);
    typing.remove();
    append(chat, bubble('is-new', TEXTS[next]!));
    next = (next + 1) % TEXTS.length;
    if (chat.children.length > BUBBLES_MAX) {
      const oldest = chat.firstElementChild!;
      oldest.classList.add('is-leaving');
      setTimeout(() => oldest.remove(), LEAVING);
    }
    await wait(READING);
  }
}

const chat = document.querySelector<HTMLElement>('[data-chat-anime]');
if (chat && !matchMedia('(prefers-reduced-motion: reduce)').matches) void converse(chat);
