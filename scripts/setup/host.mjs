// How the host is started.

/**
 * Else the C library of Linux raises both with the first large blocks that it gets back, and keeps later ones: some
 * 5 MB, and more with each window.
 */
export const hostMemory = {
  MALLOC_ARENA_MAX: '1',
  MALLOC_MMAP_THRESHOLD_: '65536',
  MALLOC_TRIM_THRESHOLD_: '131072',
}
