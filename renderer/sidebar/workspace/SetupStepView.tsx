/*
 * Turns each step of making a workspace into what the person reads: nothing for the form, a
 * waiting notice, the setup commands, or a message about what went wrong. It holds no state and
 * offers no buttons; the dialog provides those. Trouble and Waiting differ in how a screen reader
 * hears them, as an alert or as a status.
 */
import type { ReactNode } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { setupSourcePath } from '#renderer/foundation/workspace/setup/commands.ts'
import { Notice, type NoticeTone } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import type { WorkspaceStep } from './steps.ts'
import styles from './workspace.module.css'

/**
 * An empty text draws nothing, so callers can pass a log without checking it. The focus stop lets
 * the keyboard scroll a long one.
 */
const Log = ({ text }: { text: string }) =>
  text ? (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls
    <pre className={joinClasses('card', styles.log)} tabIndex={0} data-workspace-log="">
      {text}
    </pre>
  ) : null

interface TroubleProps {
  tone: NoticeTone
  title?: string
  text: string
  log?: string
  children?: ReactNode
}

/** The region around it speaks. */
const Trouble = ({ tone, title, text, log = '', children }: TroubleProps) => (
  <div className={styles.setup} role="alert">
    <Notice tone={tone} title={title} announce={false}>
      {text}
    </Notice>
    {children}
    <Log text={log} />
  </div>
)

/**
 * `kind` only marks the element in the page; the person reads `text`.
 */
const Waiting = ({ kind, text }: { kind: string; text: string }) => (
  <div className={styles.setup} role="status" aria-busy="true" data-workspace-loading={kind}>
    <p>{text}</p>
    <Skeleton shape="text" lines={2} delay={150} />
  </div>
)

/** What the person reads of a step; the form itself is the dialog's. */
export function SetupStepView({ step }: { step: WorkspaceStep }): ReactNode {
  // The kind narrows the step, so fields such as offer, error or log can be read only in their own
  // case.
  switch (step.kind) {
    case 'form':
      return null
    case 'creating':
      return <Waiting kind="creating" text={translate('workspace.creating')} />
    case 'setup':
      return <Waiting kind="setup" text={translate('workspace.setup_running')} />
    // Shows the commands one per line before they run, with the file they come from.
    case 'setup_confirm':
      return (
        <div className={styles.setup} data-workspace-setup-commands="">
          <p>{translate('workspace.setup_confirm_file', { file: setupSourcePath(step.offer.source) })}</p>
          <Log text={step.offer.commands.join('\n')} />
        </div>
      )
    // The same commands as for the confirmation, but below a warning.
    case 'setup_untrusted': {
      const file = setupSourcePath(step.offer.source)
      return (
        <div data-workspace-setup-untrusted="">
          <Trouble
            tone="warning"
            text={translate('workspace.setup_untrusted', { file })}
            log={step.offer.commands.join('\n')}
          />
        </div>
      )
    }
    case 'setup_parse_error': {
      // The key is named only if the error has one; with a missing or empty key the sentence gives
      // just the line and the message.
      const { line, key, message } = step.error
      const text = key
        ? translate('workspace.setup_parse_error_key', { line, key, message })
        : translate('workspace.setup_parse_error_line', { line, message })
      const title = translate('workspace.setup_parse_error_title', { file: setupSourcePath(step.source) })
      return (
        <div data-workspace-setup-parse-error="">
          <Trouble tone="error" title={title} text={text} />
        </div>
      )
    }
    // Here the message is the notice itself; a refused setup has a fixed sentence and puts its
    // message into the log.
    case 'failed':
      return <Trouble tone="error" text={step.message} />
    case 'setup_refused':
      return <Trouble tone="warning" text={translate('workspace.setup_refused')} log={step.message} />
    case 'setup_failed':
      return <Trouble tone="error" text={translate('workspace.setup_failed')} log={step.log} />
    // The outcome is unknown, hence a warning and not an error. The job's id is added only when
    // there is one.
    case 'setup_unconfirmed':
      return (
        <Trouble tone="warning" text={translate('workspace.setup_unconfirmed')}>
          {step.jobId && <p>{translate('workspace.setup_job', { id: step.jobId })}</p>}
        </Trouble>
      )
  }
}
