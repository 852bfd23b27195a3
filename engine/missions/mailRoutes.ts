/*
 * Serves messages between conversations, and the board on which those of one mission are listed.
 * Both ways of writing go through `send`, which checks the message, stores it as queued, and then
 * has the post wake its receiver if it asks for that. Reading and cancelling go through `change`,
 * which accepts a message only under the conversation that gets it. What is stored leaves here as
 * an envelope made by `envelopeOf`.
 */
import { agentMailLines, type MailReceipt, NewMail } from '#core/engine/agentMail.ts'
import type { Clock } from '#core/clock.ts'
import { fleetBoardLines } from '#core/engine/fleet.ts'
import { answers } from '#engine/http/answers.ts'
import { type Answer, ok, problem, type Route } from '#engine/http/route.ts'
import type { Store } from '#engine/store/store.ts'
import { loadThread } from '#engine/threads/threads.ts'
import { loadMission, type Mission } from './kept.ts'
import { boardOf, envelopeOf, loadMail, type Mail, mailOf, type Post, saveMail } from './mail.ts'

export interface MailRoutesNeeds {
  store: Store
  clock: Clock
  post: Post
}

const mostBytes = { summary: 2048, label: 64 }
/**
 * A count of 4 still passes, 5 is refused.
 */
const mostHops = 4
const mostListed = 100
/**
 * The prefix and 1 to 75 characters more, so 80 at most.
 */
const isMessageId = (id: string) => /^mail_[A-Za-z0-9_-]{1,75}$/.test(id)

const refused = (message: string) => problem(400, 'agent_mail_refused', message)
const noMail = () => problem(404, 'agent_mail_not_found', 'This message no longer exists.')
const noMission = () => problem(404, 'fleet_run_not_found', 'This mission no longer exists.')

/**
 * The coordinator's conversation and those of the tasks. A mission without the one, or a task that
 * has none yet, leaves a gap that is filtered out.
 */
export const membersOf = ({ thread, tasks }: Mission) => [thread, ...tasks.map((task) => task.thread)].filter(Boolean)

export function mailRoutes({ store, clock, post }: MailRoutesNeeds): Route[] {
  const now = () => new Date(clock.now()).toISOString()

  /** `mission`: both have to belong to it. */
  async function send(body: object, mission: string | null): Promise<Answer<MailReceipt>> {
    const given = NewMail.safeParse(body)
    if (!given.success) return refused('The message can’t be read.')
    const { message_id: id, source_thread_id: source, destination_thread_id: thread, ...mail } = given.data
    if (!isMessageId(id) || source === thread) return refused('This message has no address.')
    // Measured in bytes, not characters: 1024 times "ü" just fits, 1025 times doesn't. Blanks
    // alone count as empty, but a message that passes is stored untrimmed.
    if (!mail.summary.trim() || Buffer.byteLength(mail.summary) > mostBytes.summary) {
      return refused('A message has 1 to 2048 bytes.')
    }
    if (!mail.sender.display_label.trim() || Buffer.byteLength(mail.sender.display_label) > mostBytes.label) {
      return refused('The sender’s name is empty, or too long.')
    }
    if (mail.hop_count > mostHops) return refused('This has gone from agent to agent too often.')
    // Looking for the id, checking the two conversations and saving happen in one write, so
    // nothing changes in between.
    const answer = await store.write((sql): Answer<MailReceipt> => {
      const known = loadMail(sql, id)
      // Comes before the check of members, so that a sender who repeats a message gets its receipt
      // even when one of the two has left since. Source, receiver and summary decide whether it is
      // the same; other fields of the repeat are ignored.
      if (known) {
        const isSame = known.source === source && known.thread === thread && known.summary === mail.summary
        if (!isSame) return problem(409, 'agent_mail_taken', 'Another message has this id.')
        return ok({ envelope: envelopeOf(known), idempotent_replay: true })
      }
      const run = mission === null ? null : loadMission(sql, mission)
      if (mission !== null && !run) return noMission()
      // Without a mission this is null, and it is enough that both conversations exist.
      const isOutside = run && ![source, thread].every((one) => membersOf(run).includes(one))
      if (isOutside || !loadThread(sql, source) || !loadThread(sql, thread)) {
        return problem(409, 'agent_mail_no_member', 'One of the two no longer belongs to it.')
      }
      saveMail(sql, {
        ...{ id, mission, thread, source, status: 'queued', sender: mail.sender, summary: mail.summary },
        ...{ evidence: mail.evidence ?? [], wakes: mail.delivery_mode === 'wake_at_safe_boundary' },
        ...{ hop_count: mail.hop_count, created_at: now() },
      })
      // Whoever follows the mission hears of it.
      sql.changed(run?.thread ?? thread)
      return { ...ok({ envelope: envelopeOf(loadMail(sql, id)!), idempotent_replay: false }), status: 201 }
    })
    // Only a newly stored message has 201, so a repeat wakes nobody again. It waits for the write
    // because `deliver` loads the message from the store.
    if (answer.status === 201 && mail.delivery_mode === 'wake_at_safe_boundary') await post.wake({ id, thread })
    return answer
  }

  // `make` answers with the fields to change, or with null if it is too late. The comparison also
  // catches an id that isn't known, as undefined equals no conversation.
  const change = (thread: string, id: string, make: (mail: Mail) => Partial<Mail> | null): Promise<Answer<never>> =>
    store.write((sql) => {
      const mail = loadMail(sql, id)
      if (mail?.thread !== thread) return noMail()
      const changes = make(mail)
      if (!changes) return problem(409, 'agent_mail_over', 'This message was delivered already.')
      saveMail(sql, { ...mail, ...changes })
      return { status: 200, body: envelopeOf({ ...mail, ...changes }) as never }
    })

  return answers(
    { ...agentMailLines, ...fleetBoardLines },
    {
      'GET /v1/threads/{id}/agent-mail': ({ params: { id } }) =>
        ok(store.read((sql) => mailOf(sql, id)).map((mail) => envelopeOf(mail))),
      'POST /v1/agent-mail': ({ body }) => send(body, null),
      async 'POST /v1/threads/{id}/agent-mail/{message}/deliver'({ params: { id, message } }) {
        // Looked up twice: first to see that the message belongs to this conversation, then for
        // the status and turn that the delivery has given it.
        const find = () => store.read((sql) => loadMail(sql, message))
        if (find()?.thread !== id) return noMail()
        // False means that a turn is running there. A message that was canceled before counts as
        // done and comes back without a turn.
        if (!(await post.deliver(message))) return problem(409, 'thread_running', 'Somebody is at work there.')
        const mail = find()
        return mail ? ok({ envelope: envelopeOf(mail), ...(mail.turn && { turn: { id: mail.turn } }) }) : noMail()
      },
      'POST /v1/threads/{id}/agent-mail/{message}/read': ({ params: { id, message } }) =>
        change(id, message, () => ({ status: 'read', read_at: now() })),
      'POST /v1/threads/{id}/agent-mail/{message}/cancel': ({ params: { id, message } }) =>
        change(id, message, ({ status }) =>
          status === 'queued' || status === 'canceled' ? { status: 'canceled' } : null,
        ),

      'GET /v1/fleet/runs/{id}/board': ({ params: { id }, query }) =>
        store.read((sql) => {
          if (!loadMission(sql, id)) return noMission()
          const after = Number(query.get('after') ?? 0)
          const limit = Math.min(mostListed, Number(query.get('limit') ?? 50))
          // Written as a negation so that NaN is refused too: "limit=abc" fails here, while
          // "limit=500" was cut to 100 above.
          if (!Number.isSafeInteger(after) || after < 0 || !(limit >= 1)) return refused('After which message?')
          // One more than asked for tells whether others follow. With limit=1 and two messages,
          // two are found, one is sent, `has_more` is true, and `next_after` is the place of the
          // one that was sent.
          const found = boardOf(sql, id, after, limit + 1)
          const events = found.slice(0, limit).map((mail) => ({ sequence: mail.n, envelope: envelopeOf(mail) }))
          return ok({
            ...{ run_id: id, events, next_after: events.at(-1)?.sequence ?? after },
            has_more: found.length > limit,
          })
        }),
      'POST /v1/fleet/runs/{id}/board': ({ params: { id }, body }) => send(body, id),
    },
  )
}
