/** SQLite's codes for a file whose content makes no sense. */
const DAMAGE = /^SQLITE_(CORRUPT|NOTADB)/;

/** Whether a read or a save has met a damaged place in the database's file. Going on could cost more data. */
export function isDamage(error: unknown): boolean {
  return error instanceof Error && DAMAGE.test((error as NodeJS.ErrnoException).code ?? '');
}
