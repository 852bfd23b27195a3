// Sets the theme before anything is drawn, so that the first picture already has its colours.
document.documentElement.dataset.theme = matchMedia('(prefers-color-scheme: light)').matches ? 'light' : 'dark'
