import type { PGlite } from "@electric-sql/pglite";

/** What a hosted project does by itself: the jobs of its scheduler, and cleaning up after writes. Call the returned function to end it. */
export const startBackgroundWork = (postgres: PGlite): (() => void) => {
  const repeat = (seconds: number, work: () => Promise<unknown>) =>
    setInterval(() => void work().catch(console.error), seconds * 1_000).unref();
  const timers = [
    repeat(5, () => postgres.query("select private.expire_remote_agent_commands()")),
    repeat(60, () => cleanUp(postgres)),
  ];
  return () => timers.forEach(clearInterval);
};

/**
 * Old versions of rows stay in their tables until a vacuum. The engine has none of its own, and a computer that reports
 * its state several times a second would fill the disk within days.
 */
export const cleanUp = async (postgres: PGlite): Promise<void> => {
  const { rows } = await postgres.query<{ command: string | null }>(`
    select 'vacuum (analyze) ' || string_agg(format('%I.%I', schemaname, relname), ', ') as command
    from pg_stat_user_tables where n_mod_since_analyze >= 50`);
  if (rows[0]?.command) await postgres.exec(rows[0].command);
};
