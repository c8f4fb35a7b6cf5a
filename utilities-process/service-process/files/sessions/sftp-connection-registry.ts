import type { SftpSession } from "./sftp-session.ts";

interface Registered {
  session: SftpSession;
  transferNumbers: number;
  isClosed: boolean;
}

/** Closes a remote session only after the copies that use it have ended. A clone counts as its original. */
export class SftpConnectionRegistry {
  #sessions = new Map<string, Registered>();

  addConnection(session: SftpSession): void {
    this.#sessions.set(session.sessionId, { session, transferNumbers: 0, isClosed: false });
  }

  closeConnection({ sessionId }: SftpSession): void {
    const registered = this.#sessions.get(sessionId);
    if (!registered) return;
    registered.isClosed = true;
    this.#closeIfUnused(registered);
  }

  /** Gives the function to call when the copy has ended. */
  startTransfer(sessions: SftpSession[]): () => void {
    this.#count(sessions, 1);
    return () => this.#count(sessions, -1);
  }

  #count(sessions: SftpSession[], change: number): void {
    for (const { sessionId } of sessions) {
      const registered = this.#sessions.get(sessionId);
      if (!registered) continue;
      registered.transferNumbers += change;
      this.#closeIfUnused(registered);
    }
  }

  #closeIfUnused({ session, transferNumbers, isClosed }: Registered): void {
    if (!isClosed || transferNumbers > 0) return;
    this.#sessions.delete(session.sessionId);
    session.close();
  }
}
