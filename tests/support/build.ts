import { buildIfNeeded } from '../../scripts/build'

/** Runs once before all tests, because the test processes would otherwise build at the same time. */
export default async function buildForTests(): Promise<void> {
  await buildIfNeeded('application')
  await buildIfNeeded('workbench')
}
