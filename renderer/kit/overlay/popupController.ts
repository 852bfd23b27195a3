/**
 * The engine behind every popup. It follows `open` in the component's store: shows the content in the top layer, places
 * it, puts a layer on the stack, takes the focus in and gives it back. It closes nothing by itself: whatever asks for that
 * goes to the owner, who may refuse.
 */
import { focusQuietly } from '#renderer/kit/core/focus/modality.ts'
