/** Numbers, folds and code keep to the lines that all panes share. */
import { EditorView } from '@codemirror/view'

/**
 * The fold arrow is no glyph but an empty square with two borders: turned by 45 degrees its corner
 * points down, by -45 to the right. `foldMarker` sets the `data-fold` these rules match. A closed
 * fold's arrow stays visible; an open one's shows only while the gutters are hovered.
 */
export const textTheme = EditorView.theme({
  '&': { height: '100%' },
  '.cm-gutters': { direction: 'ltr', justifyContent: 'end', minWidth: 'var(--names)' },
  '.cm-lineNumbers': { minWidth: '4ch' },
  '.cm-lineNumbers .cm-gutterElement': { minWidth: '0', padding: '0', fontVariantNumeric: 'tabular-nums' },
  '.cm-foldGutter': { width: 'var(--editor-lane)' },
  '.cm-foldGutter .cm-gutterElement': { display: 'grid', placeItems: 'center', cursor: 'pointer' },
  '.cm-foldGutter [data-fold]': {
    ...{ width: 'var(--spacing-tight)', height: 'var(--spacing-tight)', opacity: '0' },
    ...{ borderInlineEnd: 'var(--border-width) solid', borderBlockEnd: 'var(--border-width) solid' },
    ...{ transform: 'rotate(45deg)', translate: '0 -25%' },
  },
  '.cm-foldGutter [data-fold=closed]': { opacity: '1', transform: 'rotate(-45deg)', translate: '0' },
  '.cm-gutters:hover [data-fold]': { opacity: '1' },
})
