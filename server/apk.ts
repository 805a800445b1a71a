// The Android package that people can download from this server.
import { readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { FastifyInstance } from 'fastify';
import { comparerVersions } from '../src/core/native/versions.ts';
import { Refusal } from './border.ts';

export interface Apk {
  disponible: boolean;
  version: string;
  /** In bytes. */
  taille: number;
  lien: string;
}

const PACKAGE = /^kelva-([\w.+-]+)\.apk$/;
const LINK = '/download/kelva.apk';

function newest(folder: string): { file: string; version: string; taille: number } | null {
  try {
    const found = readdirSync(folder).flatMap(file => {
      const version = PACKAGE.exec(file)?.[1];
      return version ? { file, version } : [];
    });
    const [first] = found.sort((a, b) => comparerVersions(b.version, a.version));
    return first ? { ...first, taille: statSync(join(folder, first.file)).size } : null;
  } catch {
    return null; // no folder, no package
  }
}

/** The Android package that the operator has put into the data folder. */
export function publishedApk(data: string): Apk {
  const { version = '', taille = 0 } = newest(join(data, 'apk')) ?? {};
  return { disponible: !!version, version, taille, lien: version && LINK };
}

/** Stands beside the application's own files, whose plugin also sends this one. */
export function packageRoutes(app: FastifyInstance, data: string): void {
  const folder = join(data, 'apk');
  for (const path of [LINK, '/download/kelvo.apk']) {
    app.get(path, async (_request, reply) => {
      const found = newest(folder);
      if (!found) throw new Refusal(404, 'not_found');
      return reply.header('content-disposition', `attachment; filename="${found.file}"`).sendFile(found.file, folder);
    });
  }
  app.get('/telecharger', async (_request, reply) => reply.redirect(newest(folder) ? LINK : '/'));
}
