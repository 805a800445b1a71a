const NAME_MAX = 120;

export const groupIdValide = (value: unknown): value is string =>
  typeof value === 'string' && value.length > 0 && value.length <= 64;

export const groupNameValide = (value: unknown): string => (typeof value === 'string' ? value.trim().slice(0, NAME_MAX) : '');
