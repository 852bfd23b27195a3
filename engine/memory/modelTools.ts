/** The model's tools for what shall be known in later conversations. */
import type { Clock } from '#core/clock.ts'
import { unwrapAgentMessage } from '#core/records/agentMessage.ts'
import { z } from '#core/schema.ts'
import type { ToolItem, ToolStart, Turn } from '#engine/agent/provider.ts'
import type { Store } from '#engine/store/store.ts'
import { deed, done } from '#engine/tools/deeds/deed.ts'
import { defineTool, failed, tell } from '#engine/tools/model/define.ts'
import type { Tool } from '#engine/tools/tool.ts'
import { projectOf } from '#engine/workspace/repository.ts'
import { findFact } from './choose.ts'
import { addFact, cleaned, type Fact, factsAbout, forgetFact } from './facts.ts'
import { hasReadStrangers } from './strangers.ts'

export interface ToolNeeds {
  /**
   * A function and not the store itself: `createMemory` makes the tools before it is given the
   * opened store. So call it while a tool runs, never while the tools are being made.
   */
  store(): Store
  clock: Clock
  /**
   * Asked about the folder of the turn. Where it says no, `remember` writes a candidate even if
   * the person asked for it.
   */
  isTrusted(folder: string): Promise<boolean>
  /** Else there are no tools, nothing is read and nothing written. */
  isOn(): boolean
  /** The conversation has done this with a fact itself: it is `now` so, or forgotten. */
  knows(turn: Turn, fact: Fact, now: Fact | null): void
}

/**
 * Null where the conversation has no folder. `look` in memory.ts uses the same function, so the
 * model is told of facts and finds them again by the same project.
 */
export const projectOfTurn = async ({ workspace }: Pick<Turn, 'workspace'>) =>
  workspace === null ? null : projectOf(workspace)

/**
 * Either sign is enough: a worker's turn, or a prompt that unwraps as a message from an agent.
 * `asked` then counts for nothing and the fact becomes a candidate.
 */
const isFromAgent = ({ kind, prompt }: Turn) => kind === 'worker' || unwrapAgentMessage(prompt) !== null

/**
 * Trimmed before it is measured, so blanks alone are refused.
 */
const fact = z.string().trim().min(1).max(1000)

/**
 * Both tools look for the fact they concern first and answer with `notFound` before any deed
 * begins. Only then does the deed write, bring the conversation's own record up to date through
 * `knows`, and end the row.
 */
export function memoryTools({ store, clock, isTrusted, isOn, knows }: ToolNeeds): Tool[] {
  /** What this conversation may know of. */
  const known = (turn: Turn, project: string | null) =>
    store()
      .read((sql) => factsAbout(sql, project))
      .filter(({ status, origin }) => status === 'active' || origin === turn.threadId)

  // Called when a run begins and again inside the write, because memory can be switched off during
  // the awaits between them. There it throws before the fact is touched.
  function checkIsOn() {
    if (!isOn()) throw new Error('The person has switched memory off. Go on without it.')
  }

  /** The page finds the fact by what stands in the row. */
  const end = (row: ToolItem, { id, revision }: Fact) =>
    row.end({ status: 'completed', metadata: { fact: { id, revision } } })

  return [
    defineTool({
      name: 'remember',
      description:
        'Remembers something for all later conversations. Take it when the person asks you to, or says how they want things from now on. Take it too for what you noticed about them that will matter again, and for what took effort to find out about this folder and stands in none of its files. Not for what only matters now, and never for keys or passwords.',
      input: z.object({
        fact: fact.describe(
          'One thing, in one or two sentences that can be understood without this conversation, in the person’s language',
        ),
        about: z
          .enum(['person', 'folder'])
          .describe('"person": holds wherever you work with them. "folder": holds only for the work in this folder'),
        asked: z
          .boolean()
          .default(false)
          .describe(
            'The person has said themselves that this shall hold from now on. Leave it out for what you noticed: they are asked about that',
          ),
        instead_of: fact.optional().describe('What you remember already and this corrects, in those words'),
      }),
      async run({ fact, about, asked, instead_of: old }, { turn, id }) {
        checkIsOn()
        const here = await projectOfTurn(turn)
        const project = about === 'folder' ? here : null
        if (about === 'folder' && here === null) {
          return failed('This conversation has no folder. Remember it about the person, or not at all.')
        }
        // Looked up with `here` and not with `project`, so a fact about the person can also
        // correct one about the folder. Null means that nothing is to be replaced; `near` means
        // that no single fact was found, and the run stops with nothing written.
        const replaced = old === undefined ? null : findFact(known(turn, here), old)
        if (replaced && 'near' in replaced) return notFound(replaced.near)
        const text = cleaned(fact)
        // A conversation without a folder passes. The answer is awaited here because the callback
        // of the write below doesn't wait for anything.
        const isKnownPlace = turn.workspace === null || (await isTrusted(turn.workspace))
        // What one agent asks of another is nobody's wish but its own. The turn looks into the store for it, which it
        // can't do in the middle of a change.
        const isAskedByPerson = asked && !isFromAgent(turn)

        const call = callOf('remember', text)
        const outcome = await deed({ turn, callId: id }, call, async (row) => {
          const made = await store().write((sql) => {
            checkIsOn()
            // All three must hold, or the fact waits for the person. With `asked` true in a
            // trusted folder, one earlier `exec_shell` call that ran `curl` still makes it a
            // candidate by 'agent'. The calls are read in the same change that writes the fact, so
            // those recorded up to then count.
            const isTheirs = isAskedByPerson && isKnownPlace && !hasReadStrangers(sql, turn.threadId)
            return addFact(sql, {
              ...{ project, text, at: clock.now(), origin: turn.threadId },
              folder: project === null ? null : turn.workspace,
              status: isTheirs ? 'active' : 'candidate',
              by: isTheirs ? 'user' : 'agent',
              replaces: replaced?.fact.id ?? null,
            })
          })
          // A candidate doesn't count yet, so the conversation goes on with the fact it would
          // replace. For an active one the old fact goes out before the new one comes in: were
          // both the same, the other order would lose it. Without this, `before` would bring the
          // model its own correction as news.
          if (made.fact.status === 'active') {
            if (replaced) knows(turn, replaced.fact, null)
            knows(turn, made.fact, made.fact)
          }
          await end(row, made.fact)
          return done(made)
        })
        return tell(outcome, ({ fact: { status }, isNew }) => {
          if (status === 'active') return isNew ? 'Remembered.' : 'You remember that already.'
          return asked
            ? 'Not yet: strangers may have written what was read in this conversation. So the person is asked beside this call whether to keep it. Tell them.'
            : 'The person is asked beside this call whether to keep it. Don’t ask them yourself.'
        })
      },
    }),

    defineTool({
      name: 'forget',
      description:
        'Forgets something that you remember from earlier conversations, when the person wants that. They can undo it.',
      input: z.object({ fact: fact.describe('In the words in which you remember it') }),
      async run({ fact }, { turn, id }) {
        checkIsOn()
        const project = await projectOfTurn(turn)
        const found = findFact(known(turn, project), fact)
        if ('near' in found) return notFound(found.near)
        const outcome = await deed({ turn, callId: id }, callOf('forget', found.fact.text), async (row) => {
          const gone = await store().write((sql) => {
            checkIsOn()
            // The fact was found in an earlier read, and the person may have changed it since. It
            // is taken anew by its id, so that `forgetFact` works on what stands there now; if it
            // is no longer listed, the throw comes before any change.
            const now = factsAbout(sql, project).find((one) => one.id === found.fact.id)
            if (!now) throw new Error('The person has just done that themselves.')
            return forgetFact(sql, now, clock.now())
          })
          // Takes the fact out of what this conversation has heard, or its next turn would be told
          // that it is gone.
          knows(turn, gone, null)
          await end(row, gone)
          return done(null)
        })
        return tell(outcome, () => 'Forgotten.')
      },
    }),
  ]
}

/**
 * `forget` passes the words of the fact it found, not those the model gave, so the row shows what
 * is really meant.
 */
const callOf = (name: string, fact: string): ToolStart => ({
  ...{ kind: 'tool_call', name, input: { fact }, tellsFiles: true },
  summary: `${name === 'forget' ? 'Forget' : 'Remember'}: ${fact}`,
})

const notFound = (near: readonly Fact[]) =>
  failed(
    near.length
      ? `Nothing was done: it isn’t clear which one you mean. Take the words of one of these:\n${near.map(({ text }) => `- ${text}`).join('\n')}`
      : 'Nothing was done: you remember nothing like that.',
  )
