/**
 * The table `familyMember` lists the ID numbers of each household's members. Lists filter households by the visits of
 * their members, and reading thousands of stored households each time would take seconds. Triggers keep the table up to
 * date.
 */
import type { MigrationStep } from './steps'

/** Stores each ID number in upper and in lower case, so that it is found as other tables spell it. */
const buildInsertMembersSql = (condition: string) => `
  INSERT INTO familyMember (familyId, certNumId)
  SELECT DISTINCT household, iif(isSmall, lower(trim(number)), upper(trim(number))) FROM (
    SELECT id AS household, headCertNum AS number FROM familyFile
    UNION ALL
    SELECT familyFile.id, value ->> 'certNumId'
    FROM familyFile, json_each(iif(json_valid(data), data, '{}'), '$.familyMemberList') WHERE type = 'object'
  ), (SELECT false AS isSmall UNION ALL SELECT true) WHERE ${condition} AND trim(number) <> ''`

const buildDeleteMembersSql = (rowAlias: string) => `DELETE FROM familyMember WHERE familyId = ${rowAlias}.id`

export const familyMemberSteps: readonly MigrationStep[] = [
  { create: 'familyMember', columns: { familyId: 'INTEGER NOT NULL', certNumId: 'TEXT NOT NULL' } },
  { index: 'familyMember_household', on: 'familyMember', columns: ['familyId', 'certNumId'] },
  { index: 'familyMember_number', on: 'familyMember', columns: ['certNumId', 'familyId'] },
  { run: 'DELETE FROM familyMember' },
  { run: buildInsertMembersSql('true') },
  ...['INSERT', 'UPDATE OF headCertNum, data'].map((event) => ({
    run: `CREATE TRIGGER IF NOT EXISTS familyMember_after_${event.slice(0, 6).toLowerCase()}
      AFTER ${event} ON familyFile
      BEGIN ${buildDeleteMembersSql('NEW')}; ${buildInsertMembersSql('household = NEW.id')}; END`,
  })),
  {
    run: `CREATE TRIGGER IF NOT EXISTS familyMember_after_delete
      AFTER DELETE ON familyFile BEGIN ${buildDeleteMembersSql('OLD')}; END`,
  },
]
