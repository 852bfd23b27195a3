/** One control with its label, its description, and what is wrong with it. */
import { definePrimitive } from '#renderer/kit/core/parts/definition.ts'
import { createFieldApi } from './fieldController.ts'
import {
  controlAttrs,
  fieldAttrs,
  type FieldOptions,
  initialFieldState,
  isErrorPresent,
  parseMatch,
  partState,
  settingsOf,
} from './state.ts'

/**
 * The browser fills control only when the label's for, or an element inside the label, leads to
 * something labelable.
 */
const isNativelyLinked = (el: HTMLElement) => el instanceof HTMLLabelElement && el.control !== null

export const field = definePrimitive({
  name: 'field',
  options: { name: 'string', disabled: 'boolean', invalid: 'boolean' },
  state: (options: FieldOptions) => initialFieldState(options),
  sync: settingsOf,
  api: createFieldApi,
  agent: { actions: [], shown: (state) => state.errors.length > 0 },
  slots: (slot) => ({
    root: slot({
      state: partState,
      attrs: fieldAttrs,
      bind: (el, { api }) => api.internal.bindRoot(el),
    }),
    label: slot({
      props: { id: 'string' },
      state: partState,
      // With an id of f and none given by the page, the label is f-label and points to f-control
      // until the control has reported an id of its own. A control that isn't labelable leaves the
      // label without for, and the press below does the work.
      attrs: (state, { id, props }) => ({
        id: props.id ?? `${id}-label`,
        for: state.labelable ? (state.controlId ?? `${id}-control`) : null,
        ...fieldAttrs(state),
      }),
      // A linked label is left to the browser, which passes the click on by itself.
      press({ el, api }, event) {
        if (!isNativelyLinked(el)) api.activate(event)
      },
      bind: (el, { api }) => api.internal.register('labels', el),
    }),
    description: slot({
      props: { id: 'string' },
      state: partState,
      attrs: (state, { id, props }) => ({ id: props.id ?? `${id}-description`, ...fieldAttrs(state) }),
      bind: (el, { api }) => api.internal.register('descriptions', el),
    }),
    error: slot({
      props: { id: 'string', match: parseMatch },
      present: (state, { props }) => isErrorPresent(state, props.match),
      state: (state) => ({ ...partState(state), message: state.validity.message }),
      attrs: (state, { id, props }) => ({ id: props.id ?? `${id}-error`, ...fieldAttrs(state) }),
      // Registering ties the error's id to the control's description, and the announcer speaks its
      // text. Both have to be undone when the error goes, or a dead id would stay in the list.
      bind(el, { api }) {
        const stops = [api.internal.register('errors', el), api.internal.bindErrorAnnouncer(el)]
        return () => {
          for (const stop of stops) stop()
        }
      },
    }),
    control: slot({
      props: { id: 'string', describedBy: 'string' },
      state: partState,
      attrs: (state, { id, props }) => controlAttrs(state, id, props),
      bind: (el, { api }) => api.internal.adopt(el),
    }),
  }),
})
