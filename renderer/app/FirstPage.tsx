import { type FormEvent, useEffect, useRef, useState } from 'react'
import styles from './FirstPage.module.css'
import type { HostState } from '#core/records/hostState.ts'
import type { StreamFrame } from '#core/records/streams.ts'
import { type EngineEvent, host } from './host.ts'

interface Row {
  id: string
  kind: string
  text: string
  running: boolean
}

/** One conversation in the plainest form: what is said to the Engine, and what comes back while it comes. */
export function FirstPage() {
  const [state, setState] = useState<HostState>()
  const [rows, setRows] = useState<Row[]>([])
  const [text, setText] = useState('list')
  const [problem, setProblem] = useState('')
  const thread = useRef<string | null>(null)

  useEffect(() => {
    host.state().then(setState)
    return host.onState(setState)
  }, [])

  const hear = ({ frame }: StreamFrame) => {
    if (frame) setRows((old) => withEvent(old, frame.data as EngineEvent))
  }

  async function send(submit: FormEvent) {
    submit.preventDefault()
    const prompt = text.trim()
    if (!prompt) return
    setProblem('')
    if (!thread.current) {
      const made = await host.request({
        target: 'engine',
        method: 'POST',
        path: '/v1/threads',
        body: { workspace: state?.workspace },
      })
      thread.current = (made.body as { thread?: { id: string } } | null)?.thread?.id ?? null
      if (!thread.current) return setProblem('The Engine took no conversation. Try again.')
      await host.subscribe({ stream: 'engine-thread', id: thread.current, cursor: null }, hear)
    }
    const sent = await host.request({
      target: 'engine',
      method: 'POST',
      path: `/v1/threads/${thread.current}/turns`,
      body: { prompt, client: 'desktop' },
    })
    if (sent.status < 300) setText('')
    else
      setProblem(
        (sent.body as { error?: { message?: string } } | null)?.error?.message ?? 'That was not sent. Try again.',
      )
  }

  const engine = state?.engine
  const ready = engine?.state === 'ready'
  return (
    <main className={styles.page}>
      <header className={styles.header}>
        <h1>Ridavuz</h1>
        <p role="status" data-state={engine?.state ?? 'starting'}>
          {ready ? `Engine ready in ${state?.workspace}` : (engine?.message ?? 'Engine starting …')}
        </p>
      </header>
      <ol className={styles.rows} aria-label="Conversation">
        {rows.map((row) => (
          <li key={row.id} data-kind={row.kind} data-running={row.running || undefined} dir="auto">
            {row.text}
          </li>
        ))}
      </ol>
      <form className={styles.composer} onSubmit={send}>
        <input aria-label="Message" value={text} onChange={(change) => setText(change.target.value)} />
        <button type="submit" disabled={!ready}>
          Send
        </button>
      </form>
      {problem && <p role="alert">{problem}</p>}
    </main>
  )
}

/** Items by their id, deltas at the end of their item. */
function withEvent(rows: Row[], { event, item_id, payload }: EngineEvent): Row[] {
  if (event === 'item.delta' && payload.delta) {
    return rows.map((row) => (row.id === item_id ? { ...row, text: row.text + payload.delta } : row))
  }
  const item = payload.item
  if (!item) return rows
  const row = {
    id: item.id,
    kind: item.kind,
    text: item.detail || item.summary,
    running: item.status === 'in_progress',
  }
  return rows.some((old) => old.id === row.id) ? rows.map((old) => (old.id === row.id ? row : old)) : [...rows, row]
}
