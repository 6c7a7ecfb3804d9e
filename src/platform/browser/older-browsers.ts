/**
 * Adds functions that Chromium 109 to 125 lack. Newer browsers don't load this file, because it would replace some of
 * their own functions, too.
 */
import 'core-js/modules/es.array.to-sorted'
import 'core-js/modules/es.array.to-spliced'
import 'core-js/modules/es.array.with'
import 'core-js/modules/web.url.can-parse'
import 'core-js/modules/web.url.parse'
