/** Fetches what a main window shows. `FirstPage` stands for it until the window itself is built. */
export const fetchMainWindow = async () => (await import('./FirstPage.tsx')).FirstPage
