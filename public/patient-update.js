// Part of the service worker. The one in use gives way at once only while it has nothing to do, and otherwise after
// half a minute. In the first seconds after a start it still hands out files, so a newer one takes its time.
addEventListener('install', (event) => {
  if (registration.active) event.waitUntil(new Promise((resolve) => setTimeout(resolve, 3000)))
})
