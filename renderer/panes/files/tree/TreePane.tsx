/** The folder as a tree, or those of its files whose names are looked for. */
import { type KeyboardEvent, type ReactNode, useEffect, useMemo, useState } from 'react'
import { useStore } from 'zustand'
import { useApp, useOpenPane } from '#renderer/foundation/state/contexts.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { isComposing } from '#renderer/kit/core/page/dom.ts'
import fields from '#renderer/kit/field/fields.module.css'
import { Input, InputClear, InputGroup } from '#renderer/kit/field/Input.tsx'
import { CloseIcon, SearchIcon } from '#renderer/kit/icons/icons.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import type { EditorPlace } from '#renderer/panes/editor/place.ts'
import styles from '#renderer/panes/files/files.module.css'
import { LoadingRows } from '#renderer/panes/files/LoadingRows.tsx'
import type { FileMarks } from '#renderer/panes/files/useFileMarks.ts'
import { useFileSearch } from '#renderer/shell/palette/search.ts'
import { openFileInEditor } from '#renderer/shell/stores/workPane.ts'
import type { FileTree } from './fileTree.ts'
import { NewEntryForm } from './NewEntryForm.tsx'
import { filteredRows, isEntryRow, treeRows } from './rows.ts'
import { TreeView } from './TreeView.tsx'

interface TreePaneProps {
  tree: FileTree
  place: EditorPlace
  scope: string
  label: string
  marks: FileMarks
}

const mostFound = 100

/**
 * What is typed doesn't live here: Finder writes it to the tree's store, and it comes back as
 * `query`. It decides between two forms of the same rows, the nested tree and a flat list of
 * finds.
 */
export function TreePane({ tree, place, scope, label, marks }: TreePaneProps): ReactNode {
  const state = useStore(tree.store)
  const { listings, open, query, changedOnly, making } = state
  const changesRead = useApp(({ changesRead }) => changesRead)
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever changes files may have made or removed some
  useEffect(() => tree.reload(), [tree, changesRead])

  // A query of nothing but blanks leaves the tree as it is.
  const isFlat = changedOnly || query.trim() !== ''
  // With changedOnly the names aren't searched for: the empty query makes useNameSearch pass no
  // place, and the rows are filtered with the paths in `changed`.
  const search = useNameSearch(place, changedOnly ? '' : query)
  const found = search.found
  const { changed } = marks
  // Flat rows come from the changed or found paths, tree rows from the listings and the open
  // folders. TreeView draws either.
  const rows = useMemo(
    () =>
      isFlat
        ? filteredRows(listings, { query, changedOnly, changed, found: found.map(({ path }) => path) })
        : treeRows({ listings, open }),
    [isFlat, listings, open, query, changedOnly, changed, found],
  )
  // Not each row is an entry, so the first row may not be one that can be focused or opened. Null
  // when there is no entry.
  const first = rows.find(isEntryRow)?.entry.path ?? null
  const enterTree = () => {
    if (first !== null) tree.focus(first, true)
  }
  // Gets null while the tree is shown, as its first entry isn't something that was looked for.
  // Finder gets no onOpen then either.
  const openFirst = useFirstFound(isFlat ? first : null, query, search.searching, scope)

  // A root that has no listing yet counts as loading. Otherwise this is 'loading', 'failed' or the
  // listing itself, which is why the checks below ask for an object first.
  const root = listings.get('') ?? 'loading'
  const isEmpty = typeof root === 'object' && root.entries.length === 0
  return (
    <>
      {making ? (
        <NewEntryForm key={making.kind} tree={tree} place={place} scope={scope} making={making} />
      ) : (
        <Finder
          {...{ tree, query, changedOnly }}
          count={changed.size}
          onEnter={enterTree}
          onOpen={isFlat ? openFirst : null}
        />
      )}
      {isFlat && search.failed && (
        <Notice tone="warning" className={styles.notice}>
          {translate('files.search_failed')}
        </Notice>
      )}
      {root === 'loading' && !isFlat && <LoadingRows label={translate('composer.menu_loading')} />}
      {root === 'failed' && !isFlat && (
        <Notice
          tone="warning"
          className={styles.notice}
          action={{ label: translate('action.try_again'), onPress: () => void tree.load('') }}
        >
          {translate('files.load_failed')}
        </Notice>
      )}
      {isEmpty && !isFlat && <p className={styles.empty}>{translate('files.empty')}</p>}
      {isFlat && rows.length === 0 && !search.failed && <NothingFound tree={tree} isSearching={search.searching} />}
      {rows.some(isEntryRow) && (
        <TreeView tree={tree} rows={rows} label={label} isFlat={isFlat} marks={marks} scope={scope} />
      )}
      {typeof root === 'object' && root.truncated && !isFlat && (
        <p className={styles.note}>{translate('files.more')}</p>
      )}
    </>
  )
}

function useNameSearch({ api, workspace, readThread, threadFolder }: EditorPlace, query: string) {
  // The empty folder never reaches the search: without a workspace, null is passed instead of this
  // place.
  const place = { threadId: readThread, folder: workspace ?? '', conversationFolder: threadFolder }
  // Null for the place when there is nothing to look for, blanks included.
  return useFileSearch(api, query.trim() && workspace ? place : null, query, mostFound)
}

/** Opens the first file that is found, as soon as there is one: who knows its name is quicker than the search. */
function useFirstFound(first: string | null, query: string, isSearching: boolean, scope: string): () => void {
  const openPane = useOpenPane()
  // The query for which Enter was pressed, or null when nobody waits.
  const [wanted, setWanted] = useState<string | null>(null)
  useEffect(() => {
    // Keeps waiting only while the query is the same, nothing is found and the search still runs.
    // Enter on "rows" before the answer sets `wanted` to "rows" and stops here; when src/rows.ts
    // arrives, the effect runs again and opens it. If the query has become "rowsx" by then, the
    // wish is dropped and nothing opens.
    if (wanted === null || (wanted === query && first === null && isSearching)) return
    // Cleared before opening, so that later results for the same query don't open a second file.
    setWanted(null)
    if (wanted === query && first !== null) openFileInEditor(openPane, first, scope)
  }, [wanted, query, first, isSearching, openPane, scope])
  // Only notes the wish. The effect does the opening, at once if something is there already.
  return () => setWanted(query)
}

/**
 * Offers the reset only when the search is over; until then "no match" isn't known yet.
 */
function NothingFound({ tree, isSearching }: { tree: FileTree; isSearching: boolean }) {
  return (
    <div role="status" className={styles.empty}>
      {translate(isSearching ? 'palette.searching' : 'palette.no_match')}
      {!isSearching && (
        <Button variant="ghost" data-size="compact" onClick={tree.leave}>
          {translate('sessions.reset_filters')}
        </Button>
      )}
    </div>
  )
}

interface FinderProps {
  tree: FileTree
  query: string
  /**
   * While this is on, the button for it stays even at a count of 0, or there would be nothing left
   * to switch it off with.
   */
  changedOnly: boolean
  /** How many files have changed. */
  count: number
  onEnter(): void
  /** Null while nothing is looked for. */
  onOpen: (() => void) | null
}

function Finder({ tree, query, changedOnly, count, onEnter, onOpen }: FinderProps) {
  function hearKey(event: KeyboardEvent<HTMLInputElement>) {
    // Shift with an arrow selects text in the field, and keys during composing belong to the input
    // method.
    if (isComposing(event) || event.shiftKey) return
    // Escape works in two steps: the first clears the query, the next, with the field empty, gives
    // up the focus. Enter without onOpen falls through to the return, like any key not named here.
    if (event.key === 'ArrowDown') onEnter()
    else if (event.key === 'Enter' && onOpen) onOpen()
    else if (event.key !== 'Escape') return
    else if (query) tree.filter({ query: '' })
    else event.currentTarget.blur()
    // Reached only by keys that did something above; the others keep their usual effect and go on
    // to handlers further up.
    event.preventDefault()
    event.stopPropagation()
  }
  return (
    <div className={styles.finder}>
      <InputGroup className={fields.box}>
        <SearchIcon size={14} />
        <Input
          value={query}
          onValueChange={(query) => tree.filter({ query })}
          onKeyDown={hearKey}
          placeholder={translate('files.filter')}
          aria-label={translate('files.filter')}
          autoComplete="off"
          spellCheck={false}
        />
        <InputClear tabIndex={-1} aria-label={translate('ui.search.clear')} className={fields.clear}>
          <CloseIcon size={14} />
        </InputClear>
      </InputGroup>
      {(count > 0 || changedOnly) && (
        <button
          type="button"
          className={styles.chip}
          aria-pressed={changedOnly}
          onClick={() => tree.filter({ changedOnly: !changedOnly })}
        >
          {translate('files.changed_only')}
          <span className={styles.count}>{formatNumber(count)}</span>
        </button>
      )}
    </div>
  )
}
