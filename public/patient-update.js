// Part of the service worker. Delays the installation of a new version by three seconds. After a start, the active
// service worker is still serving files, and browsers replace a busy one only after half a minute.
addEventListener('install', (event) => {
  if (registration.active) event.waitUntil(new Promise((resolve) => setTimeout(resolve, 3000)))
})
