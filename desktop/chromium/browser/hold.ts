/** Timers let the process end while they wait. Around work that must come to its end, this keeps it alive. */
export async function holding<Answer>(work: () => Promise<Answer>): Promise<Answer> {
  const { port1: hold } = new MessageChannel()
  hold.ref()
  try {
    return await work()
  } finally {
    hold.close()
  }
}
