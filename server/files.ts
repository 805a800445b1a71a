// Serves the built application, and says on every answer what a page of it may do.
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import files from '@fastify/static';
import type { FastifyInstance } from 'fastify';
import { packageRoutes } from './apk.ts';
import type { Settings } from './settings.ts';

const TILES = 'https://tile.openstreetmap.org https://*.tile.openstreetmap.org';

/** On every answer. Styles may stand in attributes, scripts only in files of this server. */
export const PROTECTION = {
  'content-security-policy': [
    "default-src 'self'",
    `img-src 'self' data: blob: ${TILES}`,
    "media-src 'self' blob:",
    "worker-src 'self' blob:",
    "style-src 'self' 'unsafe-inline'",
    "font-src 'self' data:",
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'self'",
    "frame-ancestors 'none'",
  ].join('; '),
  'permissions-policy':
    'camera=(self), microphone=(self), display-capture=(self), geolocation=(self), clipboard-read=(self), clipboard-write=(self)',
  'referrer-policy': 'no-referrer',
  'x-content-type-options': 'nosniff',
  'x-frame-options': 'DENY',
};

/** What the build made. A missing file is a 404, never the application page. */
export async function fileRoutes(app: FastifyInstance, { data }: Pick<Settings, 'data'>): Promise<void> {
  const root = join(import.meta.dirname, '..', 'dist');
  mkdirSync(root, { recursive: true });
  await app.register(files, {
    root,
    preCompressed: true,
    cacheControl: false,
    redirect: true, // "/accueil" to "/accueil/", whose page names its files from there
    setHeaders: (response, path) => {
      // Vite names the files of this folder after their content.
      const lasting = path.startsWith(join(root, 'assets'));
      response.header('cache-control', lasting ? 'public, max-age=31536000, immutable' : 'no-cache');
    },
  });
  packageRoutes(app, data);
}
