/** A list of toasts, and what one does with it. It shows nothing itself: a `ToastRegion` does. */
import type { ReactNode } from 'react'
import { isPlainObject } from '#renderer/kit/core/state/equality.ts'
import { changeSourceOf, withChangeSource } from '#renderer/kit/core/state/source.ts'
import type { ChangeDetails, ChangeSource, Cleanup, Loose } from '#renderer/kit/core/types.ts'
import type { AnnouncePriority } from '#renderer/kit/core/page/announce.ts'
import { type OverlayRegistry, pageOverlays } from './overlayRegistry.ts'

export type ToastType = 'default' | 'success' | 'error' | 'info' | 'warning' | 'loading'

export interface ToastButton {
  label: ReactNode
  /** While a promise that it returns is on its way, the button is busy and the toast stays. */
  onAction?(event: Event | null | undefined, details: { source: ChangeSource }): unknown
  /** False: the toast stays when it is done. */
  dismiss?: boolean
  href?: string
}

export interface ToastOptions {
  /** That of a toast that still shows puts this one in its place. */
  id?: string
  type?: ToastType
  title?: ReactNode
  description?: ReactNode
  /** In ms. */
  duration?: number
  priority?: AnnouncePriority
  /** False: neither Escape nor a swipe closes it. */
  dismissible?: boolean
  action?: ToastButton
  cancel?: { label: ReactNode; onCancel?: ToastButton['onAction'] }
  /** Before it closes, and may keep it. */
  onDismiss?(details: ChangeDetails): void
  /** For whoever draws the toast. */
  data?: Loose
}

export interface ToastRecord extends ToastOptions {
  readonly id: string
  readonly type: ToastType
  readonly duration: number
  readonly priority: AnnouncePriority
  /** Rises with every update. */
  readonly version: number
  /** Higher is newer. */
  readonly order: number
}

export type ToastInput = ToastOptions | ReactNode
type Message<Value> = ToastInput | ((value: Value) => ToastInput)

export interface ToastMessages<Value> {
  loading: ToastInput
  success?: Message<Value>
  error?: Message<unknown>
}

type Add = (input: ToastInput, options?: ToastOptions) => string

export interface Toaster extends Record<Exclude<ToastType, 'default'>, Add> {
  (input: ToastInput, options?: ToastOptions): string
  /** Says that something goes on, and then how it ended. */
  promise<Value>(
    work: PromiseLike<Value> | (() => PromiseLike<Value>),
    messages: ToastMessages<Value>,
    options?: ToastOptions,
  ): string
  /** False when that toast is gone. */
  update(id: string, input: ToastInput): boolean
  /** Without an id: all of them. */
  dismiss(id?: string): void
  /** The newest first. */
  toasts(): readonly ToastRecord[]
  subscribe(listener: () => void): Cleanup
}

interface ToasterInternals {
  /** Answers whether it has closed. */
  close(id: string, reason: string, event?: Event | null): boolean
  attachRegion(placed: boolean): Cleanup
  hasPlacedRegion(): boolean
}

/**
 * Keyed by the toaster itself, so `close` and the calls for regions stay off the public interface,
 * and an entry doesn't keep a dropped toaster alive.
 */
const internals = new WeakMap<object, ToasterInternals>()

export function toasterInternals(toaster: unknown): ToasterInternals {
  const found = internals.get(toaster as object)
  if (!found) throw new Error('Expected a toaster from createToaster().')
  return found
}

/**
 * A React element can be a plain object too, and its `$$typeof` key tells it apart: an element or
 * a string becomes the title, while `{ title: 'Saved' }` is read as options.
 */
const isToastOptions = (input: ToastInput): input is ToastOptions => isPlainObject(input) && !('$$typeof' in input)

/** Without what isn't given: an update leaves that as it is. */
function optionsOf(input: ToastInput, options: ToastOptions = {}): ToastOptions {
  const all = isToastOptions(input) ? { ...input, ...options } : { title: input, ...options }
  // An undefined value goes here, before the spread in `recordOf` could lay it over what the toast
  // has. Null stays, so `description: null` clears a description.
  return Object.fromEntries(Object.entries(all).filter(([, value]) => value !== undefined))
}

/**
 * Counted for the module and not per toaster, so the ids made for two toasters don't collide.
 */
let ids = 0
let orders = 0

interface ToasterSettings {
  duration?: number
  overlays?: OverlayRegistry
}

export function createToaster({ duration = 5000, overlays = pageOverlays }: ToasterSettings = {}): Toaster {
  const listeners = new Set<() => void>()
  let toasts: readonly ToastRecord[] = []
  let regions = 0
  let mounted = false

  const tell = () => {
    // Goes through a copy, as a listener may remove itself or add another while it is told. One
    // added meanwhile waits for the next change.
    for (const listener of [...listeners]) listener()
  }
  // The list is replaced and never changed in place, so its identity shows whether it changed.
  const change = (next: readonly ToastRecord[]) => {
    toasts = next
    tell()
  }
  const find = (id: string | undefined) => toasts.find((each) => each.id === id)

  function recordOf(given: ToastOptions, before?: ToastRecord): ToastRecord {
    const type = given.type ?? before?.type ?? 'default'
    // Duration and priority carry over only while the type stays the same. A loading toast has an
    // infinite duration; when it turns into a success with none given, it gets the toaster's
    // default (5000) and not infinity. One that turns into an error becomes assertive.
    const same = before?.type === type ? before : undefined
    return {
      ...before,
      ...given,
      type,
      id: given.id ?? before?.id ?? `toast-${++ids}`,
      duration: given.duration ?? same?.duration ?? (type === 'loading' ? Number.POSITIVE_INFINITY : duration),
      priority: given.priority ?? same?.priority ?? (type === 'error' ? 'assertive' : 'polite'),
      version: (before?.version ?? 0) + 1,
      order: before?.order ?? ++orders,
    }
  }

  function update(id: string, input: ToastInput): boolean {
    const before = find(id)
    if (!before) return false
    // `id` comes last, so an input that holds another id can't rename the toast.
    const next = recordOf({ ...optionsOf(input), id }, before)
    change(toasts.map((each) => (each === before ? next : each)))
    return true
  }

  function add(given: ToastOptions): string {
    // An update keeps the toast's place and `order`. When no toast with this id shows any more, a
    // new one is made under it.
    if (given.id !== undefined && update(given.id, given)) return given.id
    const record = recordOf(given)
    if (!mounted && !regions) {
      // Set before the call, so a toast added during the mount doesn't ask for it again. It is
      // never reset: a toaster asks once at most.
      mounted = true
      overlays.mount('toaster', { toaster })
    }
    change([record, ...toasts])
    return record.id
  }

  function close(id: string, reason: string, event?: Event | null): boolean {
    const toast = find(id)
    if (!toast) return false
    const details = withChangeSource({ reason, event }, changeSourceOf(reason, event))
    // Runs while the toast is still in the list. The filter below reads `toasts` afresh, so what
    // this callback adds or updates isn't lost.
    toast.onDismiss?.(details)
    if (details.canceled) return false
    change(toasts.filter((each) => each.id !== id))
    return true
  }

  // `type` comes after the options, so `toaster.error(input, { type: 'info' })` still makes an
  // error.
  const adding =
    (type: ToastType): Add =>
    (input, options) =>
      add({ ...optionsOf(input, options), type })

  const toaster: Toaster = Object.assign(((input, options) => add(optionsOf(input, options))) as Add, {
    success: adding('success'),
    error: adding('error'),
    info: adding('info'),
    warning: adding('warning'),
    loading: adding('loading'),
    update,
    dismiss(id?: string) {
      // `close` puts a new array in `toasts`, while the loop goes on over the one it began with,
      // so none is skipped.
      for (const toast of toasts) if (id === undefined || toast.id === id) close(toast.id, 'imperative')
    },
    toasts: () => toasts,
    subscribe(listener: () => void) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    promise<Value>(
      work: PromiseLike<Value> | (() => PromiseLike<Value>),
      messages: ToastMessages<Value>,
      options?: ToastOptions,
    ) {
      const id = toaster.loading(messages.loading, options)
      // Once the toast has been dismissed, `close` and `update` find nothing and answer false: a
      // late result doesn't bring it back.
      const settle = <Result>(type: ToastType, message: Message<Result> | undefined, result: Result) => {
        if (message === undefined || message === null) close(id, 'imperative')
        else update(id, { ...optionsOf(typeof message === 'function' ? message(result) : message), type })
      }
      // `work` is called at once, after the loading toast was added. If it throws instead of
      // returning a promise, that becomes a rejection and ends in the error message.
      new Promise<Value>((resolve) => resolve(typeof work === 'function' ? work() : work)).then(
        (value) => settle('success', messages.success, value),
        (reason) => settle('error', messages.error, reason),
      )
      return id
    },
  })

  internals.set(toaster, {
    close,
    hasPlacedRegion: () => regions > 0,
    attachRegion(placed) {
      if (!placed) return () => {}
      regions++
      // The toasts are the same, but the answer of `hasPlacedRegion` may have changed.
      tell()
      let attached = true
      return () => {
        // A second call mustn't count down for another region: with two attached, one of them
        // could bring `regions` from 2 to 0.
        if (!attached) return
        attached = false
        regions--
        tell()
      }
    },
  })
  return toaster
}

/**
 * `Symbol.for` answers the same key wherever it is asked, so a second evaluation of this module
 * finds the toaster that is there instead of making its own.
 */
const toasterKey = Symbol.for('ui-sdk.toast@1')
const shared = globalThis as { [toasterKey]?: Toaster }

export const DEFAULT_TOASTER: Toaster = (shared[toasterKey] ??= createToaster())
