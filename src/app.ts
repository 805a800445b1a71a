import { applyI18n, setLanguage } from './i18n/index.ts';

const prefersDark = matchMedia('(prefers-color-scheme: dark)');
const languages = document.querySelectorAll<HTMLElement>('#onboarding-lang [data-lang]');

function applyTheme(): void {
  document.documentElement.dataset.theme = prefersDark.matches ? 'dark' : 'light';
}

function applyLanguage(code?: string): void {
  const language = setLanguage(code);
  applyI18n();
  for (const button of languages) {
    const active = button.dataset.lang === language;
    button.classList.toggle('is-active', active);
    button.setAttribute('aria-pressed', String(active));
  }
}

applyTheme();
prefersDark.addEventListener('change', applyTheme);
applyLanguage(navigator.language.slice(0, 2));
for (const button of languages) button.addEventListener('click', () => applyLanguage(button.dataset.lang));
document.getElementById('onboarding')?.classList.remove('hidden');
