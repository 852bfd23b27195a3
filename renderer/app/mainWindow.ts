/** Fetches what a main window shows. */
export const fetchMainWindow = async () => (await import('#renderer/shell/frame/Shell.tsx')).Shell

/** Asks for all of its first picture in one go. Whoever draws a part asks again, and hears then why it didn't come. */
export const prefetchMainWindow = () =>
  Promise.allSettled([
    fetchMainWindow(),
    import('#renderer/sidebar/frame/Sidebar.tsx'),
    import('#renderer/composer/view/ConversationMain.tsx'),
  ])
