// Shows the text in index.html when the page can't begin: a file is missing, the host refuses, or nothing comes at all.
// It needs nothing that could be missing as well.
{
  const trouble = document.getElementById('trouble')
  const reload = trouble.querySelector('button')
  reload.onclick = () => location.reload()

  const show = () => {
    if (!trouble.isConnected || !trouble.hidden) return
    // In the language of the last start.
    try {
      const words = JSON.parse(localStorage.getItem('ridavuz.trouble'))
      for (const [at, part] of trouble.querySelectorAll('h1, p, button').entries()) part.textContent = words[at]
    } catch {}
    trouble.hidden = false
    reload.focus()
  }
  // Faults of scripts are told to the window, files that don't come only to their elements.
  addEventListener('error', ({ target }) => (target === window || target.localName === 'script') && show(), true)
  setTimeout(show, 20_000)
}
