/** What an agent has reported at its end. */
import { type ReactNode, useEffect, useId, useState } from 'react'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { MarkdownView } from '#renderer/content/markdown/MarkdownView.tsx'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { ThreadCommands } from '#renderer/foundation/thread/types.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import styles from './agents.module.css'

/**
 * Taken from the command's own type, so the two can't drift apart.
 */
type Output = Awaited<ReturnType<ThreadCommands['memberOutput']>>

interface MemberOutputProps {
  commands: Pick<ThreadCommands, 'memberOutput'>
  runId: string
}

export function MemberOutput({ commands, runId }: MemberOutputProps): ReactNode {
  const headingId = useId()
  // A word of its own for waiting, because null is already an answer: there is no output to be
  // had. A new runId doesn't bring it back; the detail sheet does that with a key that mounts the
  // component afresh.
  const [output, setOutput] = useState<Output | 'loading'>('loading')
  useEffect(() => {
    // Belongs to one run of the effect. An answer that comes after the cleanup, for a former run
    // id or a closed sheet, is dropped.
    let isOver = false
    // The catch stands before the then, so a failed request arrives as null and ends the waiting
    // too.
    void commands
      .memberOutput(runId)
      .catch(() => null)
      .then((output) => {
        if (!isOver) setOutput(output)
      })
    return () => {
      isOver = true
    }
  }, [commands, runId])
  return (
    <section aria-labelledby={headingId} className={styles.output} data-member-output={runId}>
      <h4 id={headingId}>{translate('vuzez.rollup.output')}</h4>
      {output === 'loading' ? (
        <div role="status" aria-busy data-member-output-loading="">
          <span className="unseen">{translate('composer.menu_loading')}</span>
          <Skeleton shape="text" lines={3} delay={150} />
        </div>
      ) : (
        <Told output={output} />
      )}
    </section>
  )
}

function Told({ output }: { output: Output }): ReactNode {
  const { text = '', error = '', truncated = false } = output ?? {}
  // An answer with neither text nor error says that there was no output; null says that it is
  // unavailable.
  if (!text && !error) {
    return <p role="status">{translate(output ? 'vuzez.rollup.no_output' : 'vuzez.rollup.unavailable')}</p>
  }
  // Text and error can both be there. Each goes through redactCredentials before it is drawn, the
  // text before Markdown turns it into elements.
  return (
    <>
      {text && <MarkdownView text={redactCredentials(text)} />}
      {error && (
        <Notice tone="error" announce={false}>
          {redactCredentials(error)}
        </Notice>
      )}
      {truncated && <Notice announce={false}>{translate('vuzez.rollup.truncated')}</Notice>}
    </>
  )
}
