// Files of page tests take turns in one browser: what one has kept there would greet the next.
export {}

localStorage.clear()
sessionStorage.clear()
const remove = ({ name }: IDBDatabaseInfo) =>
  new Promise((done, failed) => {
    const request = indexedDB.deleteDatabase(name!)
    request.onsuccess = done
    request.onerror = () => failed(request.error)
  })
await Promise.all((await indexedDB.databases()).map(remove))
