/** Runs in an empty page: the editor of the review with the changes of one file, and nothing around it. */
import '#core/look/index.css'
import { diffDocumentFromPatches } from '#renderer/foundation/workspace/diffDocument.ts'
import { createDiffView } from '#renderer/review/diff/diffView.ts'

function show(path: string, patch: string) {
  const parent = document.createElement('div')
  parent.style.cssText = 'position: fixed; inset: 0'
  document.body.append(parent)
  const quiet = { onCursor() {}, onMove() {} }
  const how = { split: false, wraps: false, ignoreWhitespace: false }
  const view = createDiffView({ parent, docs: diffDocumentFromPatches([patch]), path, label: path, ...how, ...quiet })
  view.dom.style.height = '100%'
  parent.prepend(view.dom)
}

Object.assign(globalThis, { show })
