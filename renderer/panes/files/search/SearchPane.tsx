/** The search in the texts of all files. */
import { type KeyboardEvent, type ReactNode, type RefObject, useEffect, useRef, useState } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import type { StillWaits } from '#renderer/foundation/page/personWaits.ts'
import { isComposing } from '#renderer/kit/core/page/dom.ts'
import fields from '#renderer/kit/field/fields.module.css'
import { Input, InputGroup } from '#renderer/kit/field/Input.tsx'
import { CaseIcon, RegexIcon, WholeWordIcon } from '#renderer/kit/icons/icons.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import type { EditorPlace } from '#renderer/panes/editor/place.ts'
import styles from '#renderer/panes/files/files.module.css'
import { LoadingRows } from '#renderer/panes/files/LoadingRows.tsx'
import type { FileMarks } from '#renderer/panes/files/useFileMarks.ts'
import { requestPaneFocus, usePaneFocus } from '#renderer/panes/panel/paneFocus.ts'
import { useWorkPane } from '#renderer/shell/stores/workPane.ts'
import { focusResult, SearchResults } from './SearchResults.tsx'
import type { SearchWish } from './searchWorkspace.ts'
import { type TextSearch, useTextSearch } from './useTextSearch.ts'

interface SearchPaneProps {
  place: EditorPlace
  scope: string
  marks: FileMarks
}

/**
 * The switches are left out, and undefined counts as off: the button compares with true, and the
 * first press turns undefined into true.
 */
const nothing: SearchWish = { query: '', include: '', exclude: '' }

const switches = [
  { name: 'caseSensitive', label: 'files.search_case', Icon: CaseIcon },
  { name: 'regex', label: 'files.search_regex', Icon: RegexIcon },
  { name: 'wholeWord', label: 'files.search_whole_word', Icon: WholeWordIcon },
] as const

/**
 * Holds the wish, which useTextSearch turns into a result; Answer draws it. The query, the two
 * path fields and the switches change the same wish, so a change to one leaves the others as they
 * were.
 */
export function SearchPane({ place, scope, marks }: SearchPaneProps): ReactNode {
  const [wish, setWish] = useState(nothing)
  // Builds on the newest wish, not on the one of this render, so two changes in quick succession
  // don't undo each other.
  const change = (part: Partial<SearchWish>) => setWish((old) => ({ ...old, ...part }))
  const search = useTextSearch(place, wish)
  const field = useRef<HTMLInputElement>(null)
  const pane = useRef<HTMLDivElement>(null)
  useCalledFocus(field)

  // Serves all three fields. Down goes to the first result from each of them, but Escape counts
  // only in the query: with 'abc' in it the first press empties it and the second leaves the
  // field.
  function hearKey(event: KeyboardEvent<HTMLInputElement>) {
    // While an input method composes, these keys belong to it. With Shift they keep their usual
    // meaning in the field.
    if (isComposing(event) || event.shiftKey) return
    const isQuery = event.currentTarget === field.current
    if (event.key === 'ArrowDown') focusResult(pane.current, 0)
    else if (event.key !== 'Escape' || !isQuery) return
    else if (wish.query) change({ query: '' })
    else event.currentTarget.blur()
    // Reached only by a key that was used above. Stopping it keeps the same Escape from also
    // reaching handlers further out.
    event.preventDefault()
    event.stopPropagation()
  }
  const writing = { autoComplete: 'off', spellCheck: false, onKeyDown: hearKey }
  return (
    <div ref={pane} className={styles.search}>
      <div className={styles.finder}>
        <InputGroup className={fields.box}>
          <Input
            {...writing}
            ref={field}
            value={wish.query}
            onValueChange={(query) => change({ query })}
            placeholder={translate('files.search_placeholder')}
            aria-label={translate('files.search_text')}
          />
          <span className={styles.switches}>
            {switches.map(({ name, label, Icon }) => (
              <IconButton
                key={name}
                data-size="compact"
                label={translate(label)}
                icon={<Icon size={14} />}
                aria-pressed={wish[name] === true}
                onClick={() => change({ [name]: !wish[name] })}
              />
            ))}
          </span>
        </InputGroup>
      </div>
      <div className={styles.finder}>
        {(['include', 'exclude'] as const).map((name) => (
          <Input
            key={name}
            {...writing}
            className={fields.box}
            value={wish[name]}
            onValueChange={(text) => change({ [name]: text })}
            placeholder={translate(`files.search_${name}`)}
            title={translate(`files.search_${name}_placeholder`)}
            aria-label={translate(`files.search_${name}`)}
          />
        ))}
      </div>
      <Answer search={search} scope={scope} marks={marks} onLeave={() => field.current?.focus()} />
    </div>
  )
}

/**
 * Lies outside the component because the store may still hold an old call when the pane mounts
 * again; that one must not take the focus a second time.
 */
let answered: StillWaits | null = null

/** Who asks for the search by its key writes in it at once. */
function useCalledFocus(field: RefObject<HTMLInputElement | null>) {
  const call = useWorkPane(({ filesSearchAsked }) => filesSearchAsked)
  useEffect(() => {
    if (!call || call === answered) return
    // Noted before the request, so that a rerun of the effect with the same call does nothing.
    answered = call
    requestPaneFocus('files', call)
  }, [call])
  // Answers requests from the mode button as well as those from the key. The old query gets
  // selected, so that typing replaces it.
  usePaneFocus('files', true, () => field.current?.select())
}

interface AnswerProps extends Pick<SearchPaneProps, 'scope' | 'marks'> {
  search: TextSearch
  onLeave(): void
}

/**
 * The order of the cases matters. Matches come first and stay while the next search runs; loading
 * rows appear only if there is no result or the last one had no matches.
 */
function Answer({ search: { result, isSearching, retry }, ...shown }: AnswerProps) {
  if (result?.ok && result.matches.length > 0) {
    return <SearchResults {...result} {...shown} isSearching={isSearching} />
  }
  // What is wrong stays there until something is right: while one corrects it, nothing flickers.
  if (isSearching && (!result || result.ok)) return <LoadingRows label={translate('palette.searching')} />
  // No result and no search under way: there is nothing to say yet.
  if (!result) return null
  if (result.ok) {
    return (
      <p role="status" className={styles.empty}>
        {translate(result.truncated ? 'files.search_partly' : 'palette.no_match')}
      </p>
    )
  }
  // Trying again wouldn't help a bad pattern, so there is no button here. An empty message gives
  // way to the title.
  if (result.error === 'invalid_regex') {
    const title = translate('files.search_invalid_regex')
    return (
      <Notice tone="error" title={title} className={styles.notice}>
        {result.message || title}
      </Notice>
    )
  }
  // Any other failure can be tried again. The notice stays during the new attempt, with its button
  // shown as loading.
  return (
    <Notice
      tone="warning"
      className={styles.notice}
      action={{ label: translate('action.try_again'), onPress: retry, loading: isSearching }}
    >
      {translate('files.search_failed')}
    </Notice>
  )
}
