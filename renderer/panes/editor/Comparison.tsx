/*
 * Draws a line by line comparison of one version of a file with the person's draft. It listens to
 * the draft's store, so the rows are worked out anew as the person types. A note follows the rows
 * if the comparison was cut short.
 */
import type { ReactNode } from 'react'
import { useStore } from 'zustand'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { compareLines } from './compareLines.ts'
import styles from './editor.module.css'
import type { OpenFile, Version } from './openFile.ts'

export interface ComparisonProps {
  file: OpenFile
  version: Version
}

const signs = { same: ' ', remove: '−', add: '+' } as const

/** Where the person's text and the one on disk differ. */
export function Comparison({ file, version }: ComparisonProps): ReactNode {
  // Without a draft the version stands in for the person's text, and both sides are the same.
  const own = useStore(file.draft, ({ value }) => value?.text ?? version.text)
  // The order matters: the version's text comes first, the person's second.
  const { rows, isCut } = compareLines(version.text, own)
  return (
    <section aria-label={translate('editor.compare_label')} className={styles.against}>
      <p>
        {translate('editor.latest')}
        <span>{translate('editor.revision', { revision: version.revision.slice(0, 12) })}</span>
      </p>
      <ol>
        {rows.map(({ kind, text, line, isApart }, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: rows have no name
          <li key={at} data-diff={kind} data-apart={isApart ? '' : undefined}>
            <span>{line}</span>
            <span>{signs[kind]}</span>
            <span>{text}</span>
          </li>
        ))}
      </ol>
      {isCut && <p>{translate('review.truncated')}</p>}
    </section>
  )
}
