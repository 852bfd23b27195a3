/** How changes look: number, sign, line. The sign says it, the ground repeats it. */
import { EditorView } from '@codemirror/view'

export const diffTheme = EditorView.theme({
  '.cm-gutters': { direction: 'ltr' },
  '.cm-beside': { minWidth: 'var(--names)' },
  '.cm-beside .cm-gutterElement': {
    ...{ paddingInline: 'var(--spacing-tight) 0', color: 'var(--faint)' },
    ...{ fontVariantNumeric: 'tabular-nums', textAlign: 'end' },
  },
  '.cm-beside b': {
    ...{ position: 'relative', display: 'inline-block', boxSizing: 'border-box', width: 'var(--editor-lane)' },
    ...{ paddingInlineStart: 'var(--spacing-compact)', fontWeight: 'inherit', textAlign: 'start' },
    // Without a sign it has no baseline either, and a comment's mark hangs from its top.
    verticalAlign: 'top',
  },
  '.cm-beside .cm-added b': { color: 'var(--live)' },
  '.cm-beside .cm-removed b': { color: 'var(--danger)' },
  // On a changed word the faintest ink couldn't be read.
  '.cm-added, .cm-removed': { '--aside': 'var(--muted)' },
  '.cm-added': { background: 'var(--diff-add)' },
  '.cm-removed': { background: 'var(--diff-remove)' },
  '.cm-changedWord': { borderRadius: 'var(--radius-tick)' },
  '.cm-added .cm-changedWord': { background: 'var(--diff-add-word)' },
  '.cm-removed .cm-changedWord': { background: 'var(--diff-remove-word)' },
  '.cm-return::after': { color: 'var(--faint)', content: String.raw`"\\r"` },
  '[data-open-end]::after': {
    ...{ marginInlineStart: 'var(--spacing-group)', color: 'var(--faint)', content: 'attr(data-open-end)' },
  },
  '.cm-hunk': {
    ...{ minHeight: 'var(--spacing-group)', paddingBlock: 'var(--spacing-compact)', boxSizing: 'border-box' },
    ...{ color: 'var(--faint)', font: 'var(--type-caption)', whiteSpace: 'pre', overflow: 'hidden' },
  },
  // Somebody said something about this line. Dashed: the person, and not sent yet
  '[data-comment]': {
    ...{ position: 'absolute', insetInlineEnd: 'var(--spacing-hairline)', insetBlockStart: 'var(--spacing-compact)' },
    ...{ width: 'var(--spacing-snug)', height: 'var(--spacing-snug)', borderRadius: 'var(--radius-tick)' },
    ...{ border: 'var(--border-width) solid var(--muted)', color: 'var(--muted)' },
    ...{ font: 'var(--type-caption)', fontSize: '8px', lineHeight: '8px', textAlign: 'center' },
  },
  '[data-comment=pending]': { borderStyle: 'dashed', borderColor: 'var(--accent)', color: 'var(--accent)' },
  // Beside each other: where only one version has lines, the other has a blank.
  '.cm-mergeSpacer': { background: 'var(--wash)' },
  '&.cm-merge-a .cm-changedLine, &.cm-merge-b .cm-changedLine': { backgroundColor: 'transparent' },
  '&.cm-merge-a .cm-removed.cm-changedLine': { background: 'var(--diff-remove)' },
  '&.cm-merge-b .cm-added.cm-changedLine': { background: 'var(--diff-add)' },
})
