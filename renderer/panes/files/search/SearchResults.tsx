/*
 * Draws the matches of a text search as groups that can be folded, one for each file, and moves
 * the focus through them by keyboard. The flat list of matches is grouped by path; a group draws a
 * head button and, unless folded, one button for each match. Heads and matches both carry their
 * path in data-search-result. The key handler reads the rows from the page by that attribute, not
 * from React state, so the rows of a folded group drop out by themselves. A click on a match opens
 * its file at that line.
 */
import { type KeyboardEvent, type ReactNode, useEffect, useMemo, useState } from 'react'
import { useOpenPane } from '#renderer/foundation/state/contexts.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { isComposing } from '#renderer/kit/core/page/dom.ts'
import { ChevronDownIcon, ChevronRightIcon } from '#renderer/kit/icons/icons.ts'
import { FileMark } from '#renderer/panes/files/FileMark.tsx'
import styles from '#renderer/panes/files/files.module.css'
import { fileName, folderOf } from '#renderer/panes/files/tree/listing.ts'
import type { FileMarks } from '#renderer/panes/files/useFileMarks.ts'
import { openFileInEditor } from '#renderer/shell/stores/workPane.ts'
import { splitMatchSegments } from './pattern.ts'
import type { Found, WorkspaceSearchMatch } from './scan.ts'
import { groupMatchesByPath, type MatchGroup } from './searchWorkspace.ts'

interface SearchResultsProps extends Found {
  isSearching: boolean
  marks: FileMarks
  scope: string
  /** The keyboard goes back to what is looked for. */
  onLeave(): void
}

/**
 * In the order of the page, heads and matches mixed. A folded group renders no matches, so none of
 * its hidden rows can take the focus. Without an area the list is empty.
 */
const resultsIn = (area: Element | null) => [...(area?.querySelectorAll<HTMLElement>('[data-search-result]') ?? [])]

/**
 * Counts as Array.at does: 0 is the first row, -1 the last. Where there is no such row, nothing
 * happens.
 */
export const focusResult = (area: Element | null, at: number): void => resultsIn(area).at(at)?.focus()

export function SearchResults(props: SearchResultsProps): ReactNode {
  const { matches, truncated, isSearching, marks, scope, onLeave } = props
  const groups = useMemo(() => groupMatchesByPath(matches), [matches])
  // Holds the closed paths, not the open ones, so an empty set means that each group is open.
  const [folded, setFolded] = useState<ReadonlySet<string>>(new Set())
  // biome-ignore lint/correctness/useExhaustiveDependencies: another answer has other files
  useEffect(() => setFolded(new Set()), [matches])
  // Works on a copy: React compares by identity and would skip the render if the same set came
  // back changed.
  function fold(path: string, isFolded: boolean) {
    const next = new Set(folded)
    if (isFolded) next.add(path)
    else next.delete(path)
    setFolded(next)
  }

  function hearKey(event: KeyboardEvent) {
    const { key, currentTarget: list, altKey, ctrlKey, metaKey, shiftKey } = event
    const all = resultsIn(list)
    const at = all.indexOf(event.target as HTMLElement)
    const path = all[at]?.dataset.searchResult
    // When the focus is on something that is no result, `at` is -1 and `path` undefined. Keys with
    // a modifier, or pressed while an input method composes, are left alone.
    if (path === undefined || isComposing(event) || altKey || ctrlKey || metaKey || shiftKey) return
    // A match has the same path as its head; aria-expanded, which the heads alone carry, tells
    // them apart.
    const isHead = all[at]!.hasAttribute('aria-expanded')
    const steps: Readonly<Record<string, () => void>> = {
      ArrowDown: () => all[at + 1]?.focus(),
      // Above the first row there is nothing left to focus, so the keyboard goes back to the
      // search field's side through onLeave.
      ArrowUp: () => (at === 0 ? onLeave() : all[at - 1]!.focus()),
      Home: () => all[0]!.focus(),
      End: () => all.at(-1)!.focus(),
      Escape: onLeave,
      // From a match it goes to the first row with the same path. That is the head, as it stands
      // before its matches.
      ArrowLeft: () => (isHead ? fold(path, true) : all.find(({ dataset }) => dataset.searchResult === path)!.focus()),
      ArrowRight() {
        // The first press opens a folded group and leaves the focus on its head; the next one goes
        // down to its first match.
        if (isHead && folded.has(path)) fold(path, false)
        else if (isHead) all[at + 1]?.focus()
      },
    }
    // Other keys, such as Tab, Enter and Space, keep what the browser does with them, so a focused
    // button can still be pressed.
    if (!Object.hasOwn(steps, key)) return
    steps[key]!()
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <>
      <div role="status" className={styles.bar}>
        <strong>{translate('files.search_text')}</strong>
        <span className={styles.count}>{shortCount(matches.length)}</span>
      </div>
      <ul
        aria-label={translate('files.search_text')}
        aria-busy={isSearching}
        className={`scroll ${styles.results}`}
        onKeyDown={hearKey}
      >
        {groups.map((group) => (
          <Group
            key={group.path}
            group={group}
            isFolded={folded.has(group.path)}
            marks={marks}
            scope={scope}
            onFold={fold}
          />
        ))}
        {truncated && (
          <li className={styles.note}>{translate('files.search_truncated', { n: formatNumber(matches.length) })}</li>
        )}
      </ul>
    </>
  )
}

/**
 * Stops at 999: for 1200 matches, 999 is what gets formatted.
 */
const shortCount = (count: number) => formatNumber(Math.min(999, count))

interface GroupProps extends Pick<SearchResultsProps, 'marks' | 'scope'> {
  group: MatchGroup
  isFolded: boolean
  onFold(path: string, isFolded: boolean): void
}

function Group({ group: { path, matches }, isFolded, marks, scope, onFold }: GroupProps) {
  return (
    <li>
      <button
        type="button"
        className={styles.group}
        title={path}
        aria-expanded={!isFolded}
        data-search-result={path}
        onClick={() => onFold(path, !isFolded)}
      >
        {isFolded ? <ChevronRightIcon size={12} /> : <ChevronDownIcon size={12} />}
        <span className={styles.open}>
          <FileMark path={path} marks={marks} />
          <span className={styles.name}>{fileName(path)}</span>
          <span className={styles.folder}>{folderOf(path)}</span>
        </span>
        <span className={styles.count}>{shortCount(matches.length)}</span>
      </button>
      {!isFolded && (
        <ul>
          {matches.map((match) => (
            <Match key={match.line} match={match} scope={scope} />
          ))}
        </ul>
      )}
    </li>
  )
}

function Match({ match: { path, line, text, ranges }, scope }: { match: WorkspaceSearchMatch; scope: string }) {
  const openPane = useOpenPane()
  const segments = splitMatchSegments(text, ranges)
  // For "  let foo = foo" with ranges 6–9 and 12–15 the pieces are "let ", "foo", " = " and "foo",
  // so this is 1. It is 0 when the line begins with a match, and -1 when no piece matches, as with
  // "^"; then slice(0) below shows the whole line unmarked.
  const first = segments.findIndex(({ match }) => match)
  return (
    <li>
      <button
        type="button"
        className={styles.match}
        title={`${path}:${line}`}
        data-search-result={path}
        onClick={() => openFileInEditor(openPane, path, scope, line)}
      >
        <span>{line}</span>
        <span className={styles.line}>
          {first > 0 && <span>{segments[0]!.text}</span>}
          {first >= 0 && <mark>{segments[first]!.text}</mark>}
          <span>
            {segments.slice(first + 1).map(({ text, match }, at) =>
              // biome-ignore lint/suspicious/noArrayIndexKey: a piece has only its place
              match ? <mark key={at}>{text}</mark> : <span key={at}>{text}</span>,
            )}
          </span>
        </span>
      </button>
    </li>
  )
}
