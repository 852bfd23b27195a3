/** A picture of somebody, and what stands for it until it has loaded, or when it can't be. */
import { listen } from '#renderer/kit/core/page/dom.ts'
import { afterTask, inMicrotask } from '#renderer/kit/core/page/timing.ts'
import { definePrimitive } from '#renderer/kit/core/parts/definition.ts'
import { createControlledSetter } from '#renderer/kit/core/state/change.ts'
import type { Attributes, ChangeDetails, Cleanup, PrimitiveContext } from '#renderer/kit/core/types.ts'

export type ImageStatus = 'idle' | 'loading' | 'loaded' | 'error'

export interface AvatarOptions {
  onLoadingStatusChange?(status: ImageStatus, details: ChangeDetails): void
  /** In ms: a picture that comes soon needs nothing in its place. */
  fallbackDelay?: number
}

export interface AvatarState {
  loadingStatus: ImageStatus
  delayElapsed: boolean
  fallbackDelay: number
}

/**
 * Reads the status from the element itself. A picture without a source counts as an error, and so
 * does one that is complete but has no width, because a failed load also sets complete. It never
 * answers idle, which stands for having no picture at all.
 */
function statusOf(img: HTMLImageElement): ImageStatus {
  if (!img.getAttribute('src') && !img.getAttribute('srcset')) return 'error'
  if (!img.complete) return 'loading'
  return img.naturalWidth > 0 ? 'loaded' : 'error'
}

const reasons = { idle: 'src-change', loading: 'src-change', loaded: 'image-load', error: 'image-error' }

export function createAvatarApi(ctx: PrimitiveContext<AvatarOptions, AvatarState>) {
  const { store } = ctx
  const set = createControlledSetter(ctx)
  const write = (status: ImageStatus, event?: Event) => set('loadingStatus', status, { reason: reasons[status], event })

  // Goes back to idle only if no image part is registered when it runs. Both the end of watchImage
  // and the observer on the root call it, and the check on the status keeps the second call from
  // reporting again.
  const settleRemoval = () => {
    if (store.get().loadingStatus !== 'idle' && !ctx.element('image')) write('idle')
  }

  return {
    internal: {
      watchImage(img: HTMLImageElement): Cleanup {
        // What was loaded stays in view until the next picture answers.
        const look = () => {
          const status = statusOf(img)
          // When the source changes from one loaded picture to another, the loading status is
          // skipped, so the fallback does not flash in between. An error is still written.
          if (status !== 'loading' || store.get().loadingStatus !== 'loaded') write(status)
        }
        const observer = new MutationObserver(look)
        observer.observe(img, { attributeFilter: ['src', 'srcset', 'sizes', 'crossorigin'] })
        const stops = [
          listen(img, 'load', (event) => write('loaded', event)),
          listen(img, 'error', (event) => write('error', event)),
        ]
        // The picture may have finished before the listeners were added, and its load event will
        // not come again, so its present state is read once here.
        look()
        return () => {
          observer.disconnect()
          for (const stop of stops) stop()
          // Put off until the current code has run, so the question whether an image is left is
          // asked after the removal and not during it.
          queueMicrotask(settleRemoval)
        }
      },

      watchImageRemoval(root: HTMLElement): Cleanup {
        const observer = new MutationObserver(settleRemoval)
        // The subtree is watched because the image may lie deeper than a direct child of the root.
        observer.observe(root, { childList: true, subtree: true })
        return () => observer.disconnect()
      },

      startDelay(): Cleanup {
        // The variable stop first holds the canceller of the microtask, then that of the timer.
        // The returned function reads it when called, so it cancels whichever is pending.
        let stop = inMicrotask(() => {
          // A delay on the fallback part goes before the root's own. With zero no timer starts and
          // delayElapsed stays false, which present allows for by testing the delay first.
          const delay = ctx.props('fallback')?.delay ?? store.get().fallbackDelay
          if (delay > 0) stop = afterTask(() => store.set({ delayElapsed: true }), delay)
        })
        return () => stop()
      },
    },
  }
}

const statusAttrs = ({ loadingStatus }: AvatarState): Attributes => ({ 'data-loading-status': loadingStatus })

/** It goes on loading out of sight. */
const HIDDEN = 'position: absolute; width: 1px; height: 1px; opacity: 0; pointer-events: none'

export const avatar = definePrimitive({
  name: 'avatar',
  options: { onLoadingStatusChange: 'callback', fallbackDelay: 'number' },
  state: ({ fallbackDelay = 0 }: AvatarOptions): AvatarState => ({
    loadingStatus: 'idle',
    delayElapsed: false,
    fallbackDelay,
  }),
  // Only the delay follows later options. The loading status and the elapsed delay belong to the
  // running avatar and must outlast an update.
  sync: ({ fallbackDelay = 0 }) => ({ fallbackDelay }),
  api: createAvatarApi,
  slots: (slot) => ({
    root: slot({
      attrs: statusAttrs,
      bind(el, { api }) {
        const stops = [api.internal.startDelay(), api.internal.watchImageRemoval(el)]
        return () => {
          for (const stop of stops) stop()
        }
      },
    }),
    image: slot({
      // Until it has loaded, the image is hidden by style and not left out, because it must be in
      // the page for its load and error events to be heard.
      attrs: (state) => {
        const loaded = state.loadingStatus === 'loaded'
        return { ...statusAttrs(state), 'aria-hidden': loaded ? null : 'true', style: loaded ? null : HIDDEN }
      },
      bind: (el, { api }) => api.internal.watchImage(el as HTMLImageElement),
    }),
    fallback: slot({
      props: { delay: 'number' },
      // With a delay of 300 the fallback stays away for the first 300 ms, then shows unless the
      // picture has loaded. Nothing here resets delayElapsed, so a picture that fails later is
      // replaced at once.
      present: ({ loadingStatus, delayElapsed, fallbackDelay }, { props: { delay = fallbackDelay } }) =>
        loadingStatus !== 'loaded' && (delay <= 0 || delayElapsed),
      attrs: statusAttrs,
    }),
  }),
})
