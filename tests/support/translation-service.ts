import { createServer, type IncomingHttpHeaders, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';

/** What it does with a text: translates it, holds its peace, or answers with this status and body. */
type Mood = 'willing' | 'silent' | { status: number; body?: unknown; location?: string };

/** An operator's translation service. It speaks the protocol, knows no language, and notes what it is asked. */
export class TranslationService {
  readonly asked: Record<string, unknown>[] = [];
  readonly headers: IncomingHttpHeaders[] = [];
  mood: Mood = 'willing';
  private readonly server: Server;

  private constructor() {
    this.server = createServer(async (request, answer) => {
      const asked = JSON.parse(Buffer.concat(await request.toArray()).toString());
      this.asked.push({ path: request.url, ...asked });
      this.headers.push(request.headers);
      const { mood } = this;
      if (mood === 'silent') return;
      const { status, body, location } =
        mood === 'willing'
          ? { status: 200, body: { translatedText: `${asked.q} [${asked.target}]` }, location: undefined }
          : mood;
      answer.writeHead(status, location ? { location } : {}).end(JSON.stringify(body ?? {}));
    });
  }

  static async start(): Promise<TranslationService> {
    const service = new TranslationService();
    await new Promise<void>(resolve => service.server.listen(0, '127.0.0.1', resolve));
    return service;
  }

  get url(): string {
    return `http://127.0.0.1:${(this.server.address() as AddressInfo).port}`;
  }

  close(): void {
    this.server.closeAllConnections();
    this.server.close();
  }
}
