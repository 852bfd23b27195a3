/*
 * Shows the state of the Engine, the transcript of the active conversation and a field to write
 * in. What is typed goes into a draft store outside the components, and sending hands over the
 * scope of that draft rather than its text. The composer never touches the list: rows appear when
 * the conversation's own state changes.
 */
import { type FormEvent, type ReactNode, useEffect, useRef } from 'react'
import { useStore } from 'zustand'
import { setActiveComposer } from '#renderer/foundation/kept/composer.ts'
import { composerStore, draftScope } from '#renderer/foundation/kept/drafts.ts'
import { useApp, useHost, useRegistry } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import type { TranscriptEntry } from '#renderer/foundation/thread/types.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { TextArea } from '#renderer/kit/field/TextArea.tsx'
import styles from './FirstPage.module.css'
import { sendDraft } from './sendDraft.ts'

/** One conversation in the plainest form: what is said to the Engine, and what comes back while it comes. */
export function FirstPage(): ReactNode {
  useLocale()
  return (
    <main className={styles.page} tabIndex={-1}>
      <header className={styles.header}>
        <h1>Ridavuz</h1>
        <EngineState />
      </header>
      <Conversation />
      <Composer />
    </main>
  )
}

function EngineState() {
  const { state, message } = useHost((host) => host.state.engine)
  const folder = useHost((host) => host.state.workspace)
  // Needed only while the Engine isn't ready and gives no message of its own. Every state but
  // reconnecting then reads as starting.
  const word = state === 'reconnecting' ? 'state.reconnecting' : 'state.starting'
  return (
    <p role="status" data-state={state} className="cut">
      {state === 'ready' ? `Engine ready in ${folder}` : (message ?? translate(word))}
    </p>
  )
}

function Conversation() {
  // Without a conversation there is no transcript, and the list is empty.
  const rows = useConversationPart(({ view }) => view.transcript) ?? []
  return (
    <ol className={styles.rows} aria-label="Conversation">
      {rows.map((row) => (
        <li key={row.id} data-kind={row.kind} dir="auto">
          {wordsOf(row)}
        </li>
      ))}
    </ol>
  )
}

/**
 * Kinds keep their words in different places. A tool without a detail gives its label alone, with
 * no empty line after it. The default relies on every other kind having `text`: a new kind without
 * it fails the type check here.
 */
function wordsOf(row: TranscriptEntry): string {
  switch (row.kind) {
    case 'tool':
      return [row.receipt.label, row.receipt.detail].filter(Boolean).join('\n')
    case 'approval':
      return row.approval.heading
    case 'question':
      return row.ask.questions.map(({ text }) => text).join('\n')
    case 'dispatch':
      return row.agent.title
    default:
      return row.text
  }
}

function Composer() {
  const { create } = useApp()
  const activeId = useApp((app) => app.activeId)
  const registry = useRegistry()
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const folder = useHost(({ state }) => state.workspace)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  // Each person has a draft for each conversation. Before there is one, the folder stands in for
  // its id, as in `new:/home/ada`, so another folder shows another draft.
  const scope = draftScope(person, activeId ?? `new:${folder}`)
  const draft = composerStore(scope)
  const { text, sending, problem } = useStore(draft)
  const field = useRef<HTMLTextAreaElement>(null)

  useEffect(() => {
    const focus = () => field.current?.focus()
    // The text is read from the store at the time of the call. The one from the render would be
    // old by then, as this effect runs again only for another draft, and two inserts in a row
    // would lose the first.
    setActiveComposer({ focus, insert: (more) => draft.setState({ text: draft.getState().text + more }) })
    return () => setActiveComposer(null)
  }, [draft])

  // Enter in the field comes without an event, the button with one, whose default would load the
  // page anew. Readiness is checked here too, because a disabled button doesn't stop Enter.
  function send(event?: FormEvent) {
    event?.preventDefault()
    if (isReady) void sendDraft({ scope, person, activeId, create, registry })
  }

  // Each edit also clears the operation key and the problem, so that neither outlives the text it
  // belonged to.
  return (
    <form className={styles.composer} onSubmit={send}>
      <TextArea
        ref={field}
        label={translate('composer.label')}
        labelHidden
        placeholder={translate(activeId ? 'composer.placeholder' : 'composer.placeholder_new')}
        rows={1}
        value={text}
        error={problem && (problem.message ?? translate('outcome.not_sent'))}
        onValueChange={(text) => draft.setState({ text, operationKey: null, problem: null })}
        onEnter={() => send()}
      />
      <Button type="submit" variant="primary" loading={sending} disabled={!isReady}>
        {translate('composer.send')}
      </Button>
    </form>
  )
}
