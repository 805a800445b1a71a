import { GROUP_ID_MAX, GROUP_NAME_MAX } from './groupe.ts';

export const groupIdValide = (value: unknown): value is string =>
  typeof value === 'string' && value.length > 0 && value.length <= GROUP_ID_MAX;

export const groupNameValide = (value: unknown): string =>
  typeof value === 'string' ? value.trim().slice(0, GROUP_NAME_MAX) : '';
