/** What moves a sheet: the hand and springs, or the browser's own scrolling. A `SheetController` has one of the two. */
import type { Cleanup } from '#renderer/kit/core/types.ts'
import { setStyleTemporarily } from '#renderer/kit/core/page/styleSheets.ts'
import type { SheetConfig, SnapReason } from './reduceSheet.ts'

/** Where a closed sheet is drawn: far enough below the window for its shadow, and for a spring. */
export const CLOSED = -120

export interface SheetDriver {
  open(id: string, animate: boolean): void
  close(): void
  snapTo(id: string, reason: SnapReason): void
  /** Bounces in its place, where it may not be closed. */
  nudge(): void
  /** `rest`: at once, without a motion. `id`: for when the height that it had is gone. */
  relayout(rest: boolean, id: string | undefined): void
  /** Where it rests or is going; null while it closes. */
  target(): string | null
  isMoving(): boolean
  destroy(): void
}

export interface DriverNeeds {
  sheet: HTMLElement
  host: HTMLElement
  config(): SheetConfig
  /** As last measured. */
  size(): number
  container(): number
  onSnap(id: string, reason: SnapReason): void
  onRest(id: string | null): void
  /** A hand has closed it. */
  onDismiss(event?: Event): void
  onDismissAttempt(event?: Event): void
  /** For what follows the sheet: it is held here, it goes this way, and the way began only now. */
  onFrame(extent: number): void
  onMotion(motion: SheetMotion): void
  onMotionStart(time: number): void
}

export type SheetMotion =
  | { type: 'settle'; extentAt(time: number): number; startTime: number; duration: number }
  /** By how far something is scrolled, from 0 to 1. */
  | { type: 'timeline'; timeline: AnimationTimeline; extentAt(fraction: number): number }

export function styleTemporarily(el: HTMLElement, styles: Readonly<Record<string, string>>): Cleanup {
  const undo = Object.entries(styles).map(([property, value]) => setStyleTemporarily(el, property, value))
  return () => {
    for (const each of undo) each()
  }
}
