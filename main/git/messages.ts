/** What git and the code host's program say, as a person may see it: without secrets, and only the end. */
import { redactSecrets } from '#core/secrets/redact.ts'
import type { ToolRun } from '#main/run/tool.ts'

export const messageOf = ({ stderr, stdout }: ToolRun) => redactSecrets(stderr.trim() || stdout.trim()).slice(-600)

export const errorOf = ({ stderr }: ToolRun) => redactSecrets(stderr.trim()).slice(-600)

/** All that the runs have said. */
export const detailOf = (...runs: ToolRun[]) => {
  const said = runs.flatMap(({ stderr, stdout }) => [stderr, stdout]).join('\n')
  return redactSecrets(said.trim()).slice(-2000)
}
