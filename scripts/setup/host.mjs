// How the host is started.

/**
 * The C library of Linux otherwise keeps much of what it was given back: about 4 MB. Only the host needs these;
 * `main/engine/childEnvironment.ts` keeps them from the Engines.
 */
export const hostMemory = {
  MALLOC_ARENA_MAX: '1',
  MALLOC_MMAP_THRESHOLD_: '65536',
  MALLOC_TRIM_THRESHOLD_: '131072',
}
