/** Somebody's words, as they are put into a message of one's own. */

export const quoteLines = (text: string): string => `> ${text.replace(/\r?\n/g, '\n> ')}`

/** The fence is longer than any run of backticks inside, which would end the block early. */
export function fenceCommand(command: string): string {
  const longest = (command.match(/`+/g) ?? []).reduce((most, run) => Math.max(most, run.length), 2)
  const fence = '`'.repeat(longest + 1)
  return `${fence}sh\n${command}\n${fence}`
}
