// Before the first paint: the colours that the person's system has.
const light = matchMedia('(prefers-color-scheme: light)')
const show = () => {
  document.documentElement.dataset.theme = light.matches ? 'light' : 'dark'
}
light.addEventListener('change', show)
show()
