/**
 * Whom each household consists of, by ID number. Lists ask for the visits of a household's people, and reading
 * thousands of stored households for every question would take seconds. The database itself keeps the table right.
 */
import type { MigrationStep } from './steps'

/** An ID number may end in "x" or "X". With a row for each, other tables are searched by the number as it stands. */
const insertMembers = (which: string) => `
  INSERT INTO familyMember (familyId, certNumId)
  SELECT DISTINCT household, iif(isSmall, lower(trim(number)), upper(trim(number))) FROM (
    SELECT id AS household, headCertNum AS number FROM familyFile
    UNION ALL
    SELECT familyFile.id, value ->> 'certNumId'
    FROM familyFile, json_each(iif(json_valid(data), data, '{}'), '$.familyMemberList') WHERE type = 'object'
  ), (SELECT false AS isSmall UNION ALL SELECT true) WHERE ${which} AND trim(number) <> ''`

const removeMembers = (household: string) => `DELETE FROM familyMember WHERE familyId = ${household}.id`

export const familyMemberSteps: readonly MigrationStep[] = [
  { create: 'familyMember', columns: { familyId: 'INTEGER NOT NULL', certNumId: 'TEXT NOT NULL' } },
  { index: 'familyMember_household', on: 'familyMember', columns: ['familyId', 'certNumId'] },
  { index: 'familyMember_number', on: 'familyMember', columns: ['certNumId', 'familyId'] },
  { run: 'DELETE FROM familyMember' },
  { run: insertMembers('true') },
  ...['INSERT', 'UPDATE OF headCertNum, data'].map((change) => ({
    run: `CREATE TRIGGER IF NOT EXISTS familyMember_after_${change.slice(0, 6).toLowerCase()}
      AFTER ${change} ON familyFile
      BEGIN ${removeMembers('NEW')}; ${insertMembers('household = NEW.id')}; END`,
  })),
  {
    run: `CREATE TRIGGER IF NOT EXISTS familyMember_after_delete
      AFTER DELETE ON familyFile BEGIN ${removeMembers('OLD')}; END`,
  },
]
