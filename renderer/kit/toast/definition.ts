/*
 * Declares the toast primitive: the options it takes, the state they begin with, and the
 * attributes, keys and presses of its parts. Little happens here itself: small pure helpers turn
 * state into attributes, while events and bound elements go to the `internal` methods of the
 * controller, which changes the store in answer. Title, description and root are keyed by their
 * toast; a button has a key of its own and names its toast in a prop, so its state is looked up
 * apart from that of the toast.
 */
import { idFragment } from '#renderer/kit/core/page/attributes.ts'
import { normalizeChord } from '#renderer/kit/core/page/chords.ts'
import { definePrimitive } from '#renderer/kit/core/parts/definition.ts'
import type { Attributes } from '#renderer/kit/core/types.ts'
import {
  createToastRegion,
  isShown,
  type ToastRegionController,
  type ToastRegionOptions,
  type ToastRegionState,
} from './toastController.ts'
import { DEFAULT_TOASTER } from './toaster.ts'

/**
 * Serves both the first state and every later sync, so an option that is taken away falls back to
 * its default. Defaults fill in for undefined only: a shortcut of null stays null and means none.
 * `expanded` becomes `alwaysExpanded`, as the expanded state also depends on pointer and focus.
 */
const settingsOf = ({
  toaster = DEFAULT_TOASTER,
  side = 'bottom',
  align = 'end',
  maxVisible = 3,
  expanded = false,
  shortcut = 'F6',
  label = 'Notifications',
}: ToastRegionOptions) => ({ toaster, side, align, maxVisible, alwaysExpanded: expanded, shortcut, label })

const isExpanded = ({ alwaysExpanded, hovered, focused }: ToastRegionState) => alwaysExpanded || hovered || focused

const itemOf = ({ items }: ToastRegionState, id: string) => items.find(({ toast }) => toast.id === id)

const flag = (on: boolean | undefined) => (on ? '' : null)

/**
 * A button without an entry is idle. The controller drops the entry once an action is done.
 */
const buttonOf = ({ buttons }: ToastRegionState, key: string) => buttons[key] ?? { pending: false, error: undefined }

/**
 * A pending button is marked aria-disabled, not disabled, so it can keep the focus. The second
 * press is refused in the controller.
 */
function buttonAttrs(state: ToastRegionState, key: string): Attributes {
  const { pending } = buttonOf(state, key)
  const busy = pending ? 'true' : null
  return { 'data-pending': flag(pending), 'aria-busy': busy, 'aria-disabled': busy }
}

/** Short notices at an edge of the window, the newest on top. They go by themselves. */
export const toast = definePrimitive({
  name: 'toast',
  options: {
    toaster: 'value',
    side: 'string',
    align: 'string',
    maxVisible: 'number',
    expanded: 'boolean',
    shortcut: (text) => text,
    pendingAnnouncement: 'string',
    placed: 'boolean',
    label: 'string',
  },
  state: (options: ToastRegionOptions): ToastRegionState => ({
    ...settingsOf(options),
    items: [],
    hovered: false,
    focused: false,
    buttons: {},
  }),
  sync: settingsOf,
  api: createToastRegion,
  controlled: [],
  slots: (slot) => ({
    region: slot({
      // Toasts on their way out don't count, so a region without a shown toast is no landmark. Its
      // label and shortcut below go by the same test.
      role: ({ items }) => (items.some(isShown) ? 'region' : null),
      state: (state) => ({ side: state.side, align: state.align, expanded: isExpanded(state), toasts: state.items }),
      attrs(state) {
        const shows = state.items.some(isShown)
        return {
          'aria-label': shows ? state.label : null,
          'aria-keyshortcuts': shows && state.shortcut ? normalizeChord(state.shortcut) : null,
          'data-side': state.side,
          'data-align': state.align,
          'data-expanded': flag(isExpanded(state)),
        }
      },
      on: { keydown: (event, { api }) => api.internal.keydown(event) },
      bind: (el, { api }) => api.internal.bindRegion(el),
    }),

    list: slot({}),

    root: slot({
      props: { id: 'string' },
      // A leaving toast is still present: its element is needed for the way out, until the
      // controller takes the item from the state.
      present: (state, { key }) => !!itemOf(state, key),
      state(state, { key }) {
        const item = itemOf(state, key)
        return {
          type: item?.toast.type,
          index: item?.index,
          front: item?.index === 0,
          expanded: isExpanded(state),
          leaving: item?.leaving,
        }
      },
      attrs(state, { key }) {
        const item = itemOf(state, key)
        return {
          tabindex: '0',
          'data-type': item?.toast.type,
          'data-front': flag(item?.index === 0),
          'data-expanded': flag(isExpanded(state)),
          // A finger that moves it doesn't scroll the page.
          style: item?.toast.dismissible === false ? null : 'touch-action:none',
        }
      },
      on: {
        keydown(event, { key, store, api }) {
          // Just an explicit false keeps a toast from being dismissed; undefined lets Escape close
          // it. For one that stays, the key keeps its default action.
          if (event.key !== 'Escape' || itemOf(store.get(), key)?.toast.dismissible === false) return
          event.preventDefault()
          api.internal.close(key, 'escape-key', event)
        },
      },
      bind: (el, { key, api }) => api.internal.bindToast(el, key),
    }),

    // These parts say which toast they stand in: the first two by `id`.
    title: slot({
      props: { id: 'string' },
      // The controller reads this id back from the element to label the toast with it.
      attrs: (_, { id, key }) => ({ id: `${id}-${idFragment(key)}-title` }),
      bind: (_, { key, api }) => bindLabel(api, key),
    }),

    description: slot({
      props: { id: 'string' },
      attrs: (_, { id, key }) => ({ id: `${id}-${idFragment(key)}-description` }),
      bind: (_, { key, api }) => bindLabel(api, key),
    }),

    action: slot({
      props: { id: 'id', toast: 'string', onAction: 'action', dismiss: 'boolean' },
      state: (state, { key }) => buttonOf(state, key),
      attrs: (state, { key }) => buttonAttrs(state, key),
      // What the part is given goes before what the toast was made with. With no `dismiss` on the
      // part and false on the toast's action, the toast stays after the press; with neither, it
      // closes.
      press({ key, props, store, api }, event) {
        const { toast = '', onAction } = props
        const own = itemOf(store.get(), toast)?.toast.action
        api.internal.press({
          ...{ key, event, toast, reason: 'action' },
          run: onAction ?? own?.onAction,
          dismiss: props.dismiss ?? own?.dismiss ?? true,
        })
      },
    }),

    close: slot({
      props: { id: 'id', toast: 'string', action: 'action' },
      state: (state, { key }) => buttonOf(state, key),
      attrs: (state, { key }) => buttonAttrs(state, key),
      // Closing may have an action too. It runs first, and a failure leaves the toast where it is.
      press({ key, props, api }, event) {
        const { toast = '', action: run } = props
        api.internal.press({ key, event, toast, run, dismiss: true, reason: 'close-press' })
      },
    }),
  }),
  agent: { actions: ['pause'] },
})

/**
 * Title and description come and go apart from their toast, so the labels are written at both
 * moments. On the way out this waits for a microtask, so that the unbinding under way has ended
 * before the parts are looked up again.
 */
function bindLabel({ internal }: ToastRegionController, toast: string) {
  internal.writeLabels(toast)
  return () => queueMicrotask(() => internal.writeLabels(toast))
}
