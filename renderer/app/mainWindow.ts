/** Fetches what a main window shows. */
export const fetchMainWindow = async () => (await import('#renderer/shell/frame/Shell.tsx')).Shell
