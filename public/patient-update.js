// Part of the service worker. Delays the installation of a new version by three seconds, because the active service
// worker is still serving files after a start. A busy one would be replaced only after half a minute.
addEventListener('install', (event) => {
  if (registration.active) event.waitUntil(new Promise((resolve) => setTimeout(resolve, 3000)))
})
