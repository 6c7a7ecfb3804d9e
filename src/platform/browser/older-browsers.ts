/** What browsers made of Chromium 109 to 125 lack. Newer ones don't load it: it also replaces some of what is there. */
import 'core-js/modules/es.array.to-sorted'
import 'core-js/modules/es.array.to-spliced'
import 'core-js/modules/es.array.with'
import 'core-js/modules/web.url.can-parse'
import 'core-js/modules/web.url.parse'
