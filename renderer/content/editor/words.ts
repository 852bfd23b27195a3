/** What the editor itself says, in the page's language. */
import { EditorState } from '@codemirror/state'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'

const words: Record<string, TextKey> = {
  Find: 'editor.find',
  Replace: 'editor.replace_with',
  next: 'editor.find_next',
  previous: 'editor.find_previous',
  all: 'editor.find_all',
  'match case': 'editor.match_case',
  regexp: 'editor.match_pattern',
  'by word': 'editor.match_word',
  replace: 'editor.replace',
  'replace all': 'editor.replace_all',
  close: 'action.close',
  'Go to line': 'editor.go_to_line',
  go: 'editor.go',
  'current match': 'editor.current_match',
  'on line': 'editor.on_line',
}

export const editorWords = () =>
  EditorState.phrases.of(Object.fromEntries(Object.entries(words).map(([said, key]) => [said, translate(key)])))
