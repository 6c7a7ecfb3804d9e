import { buildIfNeeded } from '../../scripts/build'

/** Once before all tests, because their processes would build at the same time. */
export default async function build(): Promise<void> {
  await buildIfNeeded('application')
  await buildIfNeeded('workbench')
}
