export { buildIfNeeded as default } from '../../scripts/build'
