// Sets the theme before anything is drawn, so that the first picture already has its colours: the person's choice, or else
// the system's (`resolveThemeMode`).
{
  let theme
  try {
    theme = localStorage.getItem('ridavuz.theme')
  } catch {}
  if (theme !== 'light' && theme !== 'dark') {
    theme = matchMedia('(prefers-color-scheme: light)').matches ? 'light' : 'dark'
  }
  document.documentElement.dataset.theme = theme
}
