/** What the platform proposes for a repository's setup on Linux. */
import { z } from '#core/schema.ts'
import { read, record, someWords, words } from '#core/records/open.ts'
import { askPlatform, type PlatformHost } from '#renderer/foundation/cloud/call.ts'
import type { Repository } from '#renderer/places/environments/editor/form.ts'

const isCheckout = (path: string) =>
  path.startsWith('/home/user/') &&
  !/[\r\n\0]/.test(path) &&
  path
    .slice(1)
    .split('/')
    .every((part) => part !== '' && part !== '.' && part !== '..')

const Proposal = record(() => ({
  repo: words,
  branch: someWords,
  commitSha: z.string().regex(/^[0-9a-f]{40,64}$/i),
  checkoutPath: words.refine(isCheckout),
  platform: z.literal('linux'),
  status: z.literal('proposed'),
  commands: z
    .array(
      record(() => ({
        phase: z.enum(['initialize', 'maintain', 'check']),
        ...{ label: someWords, command: someWords, source: someWords, status: z.literal('not_run') },
      })),
    )
    .max(100),
  warnings: z.array(words),
}))
export type SetupProposal = z.output<typeof Proposal>
const Answer = record(() => ({ proposal: Proposal }))

/** `all`: with which it is checked out. Null for whatever isn't about this very repository. */
export async function loadProposal(
  host: PlatformHost,
  { repo, branch }: Repository,
  all: readonly Repository[],
): Promise<SetupProposal | null> {
  const query = new URLSearchParams([['repo', repo], ...(branch ? [['branch', branch]] : [])])
  for (const one of all) query.append('selectedRepo', one.repo)
  const answer = await askPlatform(host, 'GET', `/api/environments/setup-proposal?${query}`)
  const proposal = answer?.status === 200 ? read(Answer, answer.body)?.proposal : null
  return proposal?.repo === repo && (!branch || proposal.branch === branch) ? proposal : null
}

const quoted = (text: string) => `'${text.replaceAll("'", String.raw`'\''`)}'`

/** One command, in the repository's folder and in a shell of its own. What fails there ends the script. */
export function setupBlock({ checkoutPath, commands }: SetupProposal, index: number): string {
  const inner = ['set -e', `cd -- ${quoted(checkoutPath)}`, commands[index]!.command].join('\n')
  return `set -e\nsh -e -c ${quoted(inner)} || exit $?`
}

export const withBlock = (script: string, block: string): string =>
  script.includes(block) ? script : script ? `${script}\n\n${block}` : block
