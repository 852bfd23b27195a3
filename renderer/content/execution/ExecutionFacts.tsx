/** Where work was done, and what it could touch there. */
import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import type { AgentView, RuntimeAccess } from '#renderer/foundation/thread/types.ts'
import { ChevronDownIcon } from '#renderer/kit/icons/icons.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import styles from './execution.module.css'

type Kind = keyof RuntimeAccess['access']
/**
 * "allowed" is added to the runtime's own words, so that a record from elsewhere can say that a
 * right was simply granted.
 */
type Word = NonNullable<RuntimeAccess['access'][Kind]> | 'allowed'
/** What isn't named isn't known. */
type AccessRecord = { readonly [Each in Kind]?: Word }

export interface ExecutionProps {
  /** The computer. */
  location: string | null
  /**
   * Null, like an empty string, is shown as unknown.
   */
  workspace: string | null
  access?: AccessRecord
}

/**
 * The order here is the order of the rows, since AccessFacts goes through these keys. The full
 * Record makes the compiler ask for a text as soon as the runtime gains another kind.
 */
const kinds: Record<Kind, TextKey> = {
  commands: 'slash.title',
  files: 'pane.files',
  browser: 'pane.browser',
  desktop: 'work.execution.desktop',
}

/**
 * Also a full Record: a new access word without a text here fails to compile instead of being
 * shown as unknown.
 */
const accessWords: Record<Word, TextKey> = {
  none: 'work.execution.none',
  read: 'work.execution.read',
  policy: 'work.execution.policy',
  allowed: 'computer_use.permissions.granted',
}

/**
 * Only null counts as unknown; an empty name would be shown as it is.
 */
export const executionPlace = (location: string | null): string => location ?? translate('work.computer_unknown')

/** For whoever has a button of their own that shows it. */
export function ExecutionList({ location, workspace, access = {} }: ExecutionProps): ReactNode {
  useLocale()
  return (
    <dl className={styles.list} data-execution-list="">
      <div>
        <dt>{translate('work.execution.where')}</dt>
        <dd>{executionPlace(location)}</dd>
      </div>
      <AccessFacts workspace={workspace} access={access} />
    </dl>
  )
}

/**
 * Gives rows without a list around them, because both callers bring their own dl and one of them
 * puts the place first. Each kind gets a row even if the record is silent about it, so an empty
 * record shows four unknown rights rather than none.
 */
function AccessFacts({ workspace, access }: { workspace: string | null; access: AccessRecord }) {
  return (
    <>
      <div>
        <dt>{translate('work.execution.workspace')}</dt>
        <dd>{workspace ? <code>{workspace}</code> : translate('command.unknown')}</dd>
      </div>
      {(Object.keys(kinds) as Kind[]).map((kind) => (
        <div key={kind} data-execution-access={kind}>
          <dt>{translate(kinds[kind])}</dt>
          <dd>{translate(access[kind] ? accessWords[access[kind]] : 'work.access_unknown')}</dd>
        </div>
      ))}
    </>
  )
}

/** One line that opens. */
export function ExecutionFacts({ location, workspace, access = {} }: ExecutionProps): ReactNode {
  // The place stands in the summary and is readable while closed, which is why the list inside has
  // only the workspace and the rights.
  useLocale()
  return (
    <details className={styles.facts} data-execution-facts="">
      <summary>
        {translate('common.pair', { a: translate('work.execution.where'), b: executionPlace(location) })}
        <ChevronDownIcon size={12} />
      </summary>
      <dl className={styles.list}>
        <AccessFacts workspace={workspace} access={access} />
      </dl>
    </details>
  )
}

/**
 * The most particular answer wins: the agent's own environment, then that of its execution, then
 * the cloud, then this computer. An agent in the cloud with a named environment therefore shows
 * the name. Null is left for executionPlace to put into words.
 */
function placeOfAgent({ environment, execution, cloud }: Pick<AgentView, 'environment' | 'execution' | 'cloud'>) {
  const named = environment ?? execution?.environment
  if (named) return named
  if (cloud) return translate('environments.kind.cloud_computer')
  return execution?.local ? translate('settings.row.this_computer') : null
}

/**
 * An agent without an execution still gets the full list, with its workspace and rights given as
 * unknown.
 */
export const AgentExecutionFacts = ({ agent }: { agent: AgentView }): ReactNode => (
  <ExecutionFacts
    location={placeOfAgent(agent)}
    workspace={agent.execution?.workspace ?? null}
    access={agent.execution?.access ?? {}}
  />
)

/** It works elsewhere than its conversation, or has rights of its own. */
export const hasOwnExecution = ({ cloud, environment, execution }: AgentView): boolean =>
  cloud ||
  Boolean(environment || execution?.environment || execution?.workspace) ||
  Object.keys(execution?.access ?? {}).length > 0
