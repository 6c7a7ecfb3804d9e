/** All schema changes since the first version, oldest first. */
import { AUDIT_LOG_COLUMNS, AUDIT_LOG_INDEXES } from '@/database/audit/table'
import {
  type BusinessTable,
  type BusinessTableName,
  buildNotEmptyCondition,
  businessTables,
} from '@/database/business-tables'
import { clearDayOfUntouchedVisits } from '@/database/due-visits'
import { createColumnFactory } from '@/database/schema'
import { familyMemberSteps } from './family-members'
import type { Migration, MigrationStep } from './steps'

/** `text('a', 'b')` returns the columns `{ a: 'TEXT', b: 'TEXT' }`. */
const text = createColumnFactory('TEXT')
/**
 * Calls of `text` and `integer` alternate in the tables below because a spread keeps the order in
 * which the columns are named: `...text('a'), ...integer('b'), ...text('c')` declares a, b, c. If
 * a name comes twice, it keeps its first position but takes the last type.
 */
const integer = createColumnFactory('INTEGER')

/**
 * SQLite makes such a column an alias of the row ID, and AUTOINCREMENT keeps the number of a
 * deleted row from being given out again. It belongs only in steps that create a table, because
 * ALTER TABLE can't add a primary key. That is why the column sets that are shared with
 * `addColumns` steps don't contain it. `tcm_product` declares its own `id` without AUTOINCREMENT.
 */
const rowIdColumn = { id: 'INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL' }

/**
 * Shared by the step that creates `tcm_dietary` and the step that extends it, so that a new table
 * and an older one end up with the same recipe columns. A change here alters both 1.0.1 and 1.0.2.
 * The columns must stay nullable or have a default, because SQLite refuses to add a NOT NULL
 * column without one. Rows that exist already read NULL in them.
 */
const recipeColumns = text(
  'diseaseType',
  'diseaseName',
  'symptom',
  'subSymptom',
  'content',
  'dose',
  'times',
  'memo',
)

/**
 * Used only to extend `tcm_category`, in 1.0.3 and again in 1.0.5. The step that creates the table
 * declares just four columns, so even a new table gets `cate_name`, `pid`, the pictures and the
 * rest from here. `diseaseType` and `diseaseName` are in both places, which covers a table that
 * lacks them. Note that `add_time` is TEXT here, but INTEGER in `tcm_product`.
 */
const categoryColumns = {
  ...text('cate_name'),
  ...integer('pid'),
  ...text('pic', 'big_pic'),
  ...integer('is_show'),
  ...text('add_time', 'diseaseType', 'diseaseName'),
}

/**
 * This step occurs in 1.0.1, 1.0.2 and 1.0.3, so a database that goes through all of them meets it
 * again when the table already exists. Creating a table doesn't change one that is there, and
 * therefore an `addColumns` step follows in each of these migrations: with the two disease columns
 * in the first two, and with all of `categoryColumns` in 1.0.3.
 */
const categoryTableStep: MigrationStep = {
  create: 'tcm_category',
  columns: { ...rowIdColumn, ...text('diseaseType', 'diseaseName'), sort: 'INTEGER DEFAULT 0' },
}

/**
 * Describes the table as of 1.0.1. `order_ids`, `is_deleted`, `phone` and `address` aren't
 * declared here, so a new table also gets them from the `addColumns` steps of 1.0.3 to 1.0.5. The
 * `is_deleted` that those steps add has no default, unlike the one from
 * `createSoftDeleteColumnsStep`. Rows therefore hold NULL until something is written, and a
 * condition such as `is_deleted = 0` doesn't match them.
 */
const dietaryFollowUpTableStep: MigrationStep = {
  create: 'tcm_dietary_followup',
  columns: {
    ...rowIdColumn,
    ...text('itemId', 'residentName', 'certNumId'),
    ...integer('visitDate'),
    ...text('doctorName', 'doctorId', 'tcmSetId', 'tcmData', 'populationClass', 'uploadStatus'),
    ...integer('createTime', 'updateTime'),
    ...text('data'),
  },
}

/**
 * `UNIQUE` allows one row per doctor, but SQLite treats NULLs as different from each other, so
 * several rows without a `doctor_id` can coexist. The constraint has to be part of the creation,
 * because ALTER TABLE can't add a UNIQUE column. 1.0.3 creates the table, and 1.0.5 repeats the
 * step for a database in which it is still missing.
 */
const villageDoctorTableStep: MigrationStep = {
  create: 'tcm_village_doctor',
  columns: {
    ...rowIdColumn,
    doctor_id: 'TEXT UNIQUE',
    ...text('uid', 'name', 'phone', 'work_time', 'status'),
    is_bound: 'INTEGER DEFAULT 0',
    ...integer('create_time', 'update_time'),
  },
}

/**
 * Each table has a pair of steps. The first creates it where it is missing, and the second adds
 * columns where an older form of it exists, so the second can't come before the first. 1.0.1 and
 * 1.0.2 share this list: 1.0.1 copies each step to give it a failure message and to end at the
 * first failure, while 1.0.2 uses the steps as they are. Anything added to a step here thus takes
 * effect in both.
 */
const dietaryTableSteps: MigrationStep[] = [
  {
    create: 'tcm_dietary',
    columns: {
      ...rowIdColumn,
      ...text('itemId', 'data'),
      ...recipeColumns,
      ...integer('createTime', 'updateTime'),
    },
  },
  { addColumns: 'tcm_dietary', columns: recipeColumns },
  dietaryFollowUpTableStep,
  { addColumns: 'tcm_dietary_followup', columns: text('populationClass') },
  categoryTableStep,
  { addColumns: 'tcm_category', columns: text('diseaseType', 'diseaseName') },
]

/**
 * Because of the default, rows that exist already read 0 in `is_deleted` at once and count as not
 * deleted, while `delete_time` and `log_data` start as NULL. 1.0.6 passes this function directly
 * to `map`, so a second parameter would receive the index of the table. `SOFT_DELETE_COLUMNS` in
 * `columns.ts` declares the same three columns separately, and a change in one place doesn't reach
 * the other.
 */
const createSoftDeleteColumnsStep = (table: string): MigrationStep => ({
  addColumns: table,
  columns: { is_deleted: 'INTEGER DEFAULT 0', delete_time: 'INTEGER', log_data: 'TEXT' },
})

/**
 * These are the current definitions of the tables, not copies from the time of each migration. A
 * change to an entry therefore also changes the older migrations that use it. In 1.1.6, for
 * example, the lookup indexes are derived from `identity` and `linkKey`: an identity of the
 * columns `a` and `b` in a table `t` yields the index `t_a_b`, and of a link key only the first
 * column is indexed.
 */
const { profile, followUp, commonFollowUp, familyFile, personSign } = businessTables

/**
 * Returns one step for each of the five tables, starting with the households. 1.1.3 and 1.1.4 both
 * use these steps, and the version only goes into the message, so that a failure shows which of
 * the two runs it came from. The whole entry is passed on instead of just the table's name. Unlike
 * the steps for indexes, these don't say how to go on after a failure.
 */
const createDedupeSteps = (version: string): MigrationStep[] =>
  [familyFile, profile, followUp, commonFollowUp, personSign].map((entry) => ({
    dedupe: entry,
    failure: `❌ V${version} ${entry.table} 去重失败:`,
  }))

/** If an index can't be created, the migration goes on, because a missing index only slows the application down. */
const createIndexSteps = (
  version: string,
  indexSuffix: string,
  columnsByTable: Partial<Record<BusinessTableName, string>>,
): MigrationStep[] =>
  Object.entries(columnsByTable).map(([table, columns]) => ({
    index: `${table}_${indexSuffix}`,
    on: table,
    columns: columns.split(', '),
    failure: `V${version}: 创建索引失败（可忽略，仅影响性能）:`,
    afterFailure: 'go on',
  }))

/** Returns the indexes with which a download finds the row of each record. */
const createLookupIndexSteps = ({ table, identity = [], linkKey }: BusinessTable): MigrationStep[] =>
  [...identity, ...(linkKey ? [linkKey.columns.slice(0, 1)] : [])].flatMap((columns) =>
    createIndexSteps('1.1.6', columns.join('_'), { [table]: columns.join(', ') }),
  )

/**
 * Holds the time at which a row was set back from uploaded to not uploaded. 1.1.4 compares it with
 * `lastTime`: with a mark of 200, a row last saved at 150 becomes uploaded again and loses its
 * mark, whereas one saved at 250 is left alone. A row with an empty `lastTime` isn't restored
 * either, because nothing shows when it was edited. A second update then clears marks on rows that
 * already count as uploaded. Steps that use the column list it in `needs`.
 */
const REVERT_MARK_COLUMN = 'syncOrphanRevertedToNotUploadedAt'

/** Matches contracts of a household that were signed on this device and never uploaded. */
const NEW_CONTRACT_CONDITION = `type = 'object' AND value ->> 'id' = 0 AND ifnull(value ->> 'no', '') = ''`

/**
 * Arguments of `json_set` that clear the termination of a contract. Only servers terminate contracts, so an unsent
 * contract has these values from the one that it was copied from.
 */
const EMPTY_TERMINATION_SQL = [
  'isTerminContract',
  'dissolTime',
  'dissolver',
  'dissolverSigin',
  'terminReason',
]
  .map((key) => `'$.${key}', ''`)
  .join()

/**
 * The order matters, because later entries build on earlier ones. 1.1.7 drops indexes that 1.1.0
 * and 1.1.1 created. 1.1.10 and 1.1.12 reuse index names of 1.1.7 with other columns, so they must
 * drop the old index first, or its name would still be taken. 1.1.9 fills `itemId` of `personSign`
 * before indexing it. Versions can't be compared as text, since '1.1.10' would come before
 * '1.1.9'. Steps for indexes mostly carry `afterFailure`, because without an index queries are
 * slower but still correct. Updates that read JSON check `json_valid` first, because SQLite's JSON
 * functions raise an error for malformed text.
 */
export const migrations: readonly Migration[] = [
  {
    version: '1.0.1',
    description: '新增膳食养生功能支持',
    steps: dietaryTableSteps.map((step) => ({
      ...step,
      failure: '❌ 创建/更新 tcm_dietary 相关表失败',
      afterFailure: 'end',
    })),
  },
  { version: '1.0.2', description: '修复膳食养生表结构 (强制更新)', steps: dietaryTableSteps },
  {
    version: '1.0.3',
    description: '更新药食同源分类表结构 (tcm_category)',
    steps: [
      categoryTableStep,
      { addColumns: 'tcm_category', columns: categoryColumns },
      {
        create: 'tcm_product',
        columns: {
          id: 'INTEGER PRIMARY KEY',
          ...text('store_name'),
          ...integer('cate_id'),
          price: 'REAL',
          ...integer('stock'),
          ...text('image', 'description', 'cate_name'),
          ...integer('is_show', 'add_time'),
          ...text('unique_code'),
        },
      },
      { addColumns: 'tcm_product', columns: text('unique_code') },
      dietaryFollowUpTableStep,
      { addColumns: 'tcm_dietary_followup', columns: { ...text('order_ids'), ...integer('is_deleted') } },
      villageDoctorTableStep,
    ],
  },
  {
    version: '1.0.4',
    description: '药食同源记录表增加手机号和现住址字段',
    steps: [{ addColumns: 'tcm_dietary_followup', columns: text('phone', 'address') }],
  },
  {
    version: '1.0.5',
    description: '全量修复并补齐数据库表结构',
    steps: [
      {
        addColumns: 'tcm_dietary_followup',
        columns: {
          ...text('populationClass', 'order_ids'),
          ...integer('is_deleted'),
          ...text('phone', 'address'),
        },
      },
      { addColumns: 'tcm_category', columns: categoryColumns },
      { addColumns: 'tcm_product', columns: text('unique_code') },
      villageDoctorTableStep,
    ],
  },
  {
    version: '1.0.6',
    description: '增加软删除字段，兼容删除模式',
    steps: ['profile', 'followUp', 'familyFile', 'personSign', 'pushDatas', 'chineseMedicine'].map(
      createSoftDeleteColumnsStep,
    ),
  },
  {
    version: '1.0.7',
    description: '新增系统配置表 system_config',
    steps: [
      {
        create: 'system_config',
        columns: {
          config_key: 'TEXT PRIMARY KEY NOT NULL',
          ...text('config_value'),
          ...integer('update_time'),
        },
        failure: 'V1.0.7: 创建系统配置表失败:',
      },
    ],
  },
  {
    version: '1.0.8',
    description: '新增审计日志表 audit_log，支持用户操作审计追踪',
    steps: [
      { create: 'audit_log', columns: AUDIT_LOG_COLUMNS, failure: 'V1.0.8: 创建审计日志表失败:' },
      ...Object.entries(AUDIT_LOG_INDEXES).map(
        ([index, columns]): MigrationStep => ({
          index,
          on: 'audit_log',
          columns,
          failure: `V1.0.8: 创建索引 ${index} 失败:`,
          afterFailure: 'go on',
        }),
      ),
    ],
  },
  {
    version: '1.0.9',
    description: 'commonFollowUp 表补充软删除字段，修复一般人群随访删除不生效',
    steps: [createSoftDeleteColumnsStep('commonFollowUp')],
  },
  {
    version: '1.1.0',
    description:
      'commonFollowUp 表新增 (certNumId, followupDate) 联合索引，优化列表查询按居民筛选与最新随访子查询性能',
    steps: [
      {
        index: 'commonFollowUp_certNum_followupDate',
        on: 'commonFollowUp',
        columns: ['certNumId', 'followupDate'],
        failure: 'V1.1.0: 创建联合索引失败（可忽略，仅影响性能）:',
        afterFailure: 'end',
      },
    ],
  },
  {
    version: '1.1.1',
    description:
      'followUp 表新增 (type, certNumId, followupDate DESC) 索引、commonFollowUp 表新增 (certNumId, followupDate DESC) 索引，优化"每居民最新随访"列表查询性能',
    steps: [
      {
        index: 'followUp_latest',
        on: 'followUp',
        columns: ['type', 'certNumId', 'followupDate DESC'],
        failure: 'V1.1.1: 创建索引失败（可忽略，仅影响性能）:',
        afterFailure: 'end',
      },
      {
        index: 'commonFollowUp_latest',
        on: 'commonFollowUp',
        columns: ['certNumId', 'followupDate DESC'],
        failure: 'V1.1.1: 创建索引失败（可忽略，仅影响性能）:',
        afterFailure: 'end',
      },
    ],
  },
  {
    version: '1.1.2',
    description:
      '全量结构对齐：按 表模型为每张已有的表补齐缺失的列，修复旧版数据库因缺列而无法写入或显示下载数据的问题',
    steps: [
      {
        warnOf: 'healtCheck',
        warning:
          '⚠️ V1.1.2: 检测到历史遗留表 healtCheck（旧版下载的体检数据）。新版只读 pushDatas，该表数据不会展示；本迁移不做自动搬迁以免语义错配，如需保留请人工导出或联系维护者。',
      },
      { align: 'all tables', failure: '❌ V1.1.2 结构对齐异常:' },
    ],
  },
  {
    version: '1.1.3',
    description:
      '安装后一次性数据去重：familyFile 按户主身份证、profile/followUp/commonFollowUp 按业务键物理清理历史重复行（本地未同步编辑优先保留）',
    steps: createDedupeSteps('1.1.3'),
  },
  {
    version: '1.1.4',
    description:
      '安装后一次性同步数据修复：孤儿回退误翻的「已上传→未上传」行按回退时间守卫恢复（回退后确有本地编辑的行保持未上传零丢失）+ 清残留标记 + 按业务键二轮去重',
    steps: [
      ...createDedupeSteps('1.1.4'),
      ...[profile, followUp].map(
        ({ table }): MigrationStep => ({
          // A row that was edited after it was reverted has unsent changes, and keeps its status.
          update: table,
          needs: [REVERT_MARK_COLUMN, 'lastTime'],
          set: `uploadStatus = '已上传', ${REVERT_MARK_COLUMN} = NULL`,
          where: `uploadStatus = '未上传' AND ${REVERT_MARK_COLUMN} IS NOT NULL AND lastTime != '' AND lastTime <= ${REVERT_MARK_COLUMN}`,
          failure: `❌ V1.1.4 ${table} 误翻自愈失败:`,
        }),
      ),
      ...[profile, followUp, commonFollowUp, familyFile].map(
        ({ table }): MigrationStep => ({
          update: table,
          needs: [REVERT_MARK_COLUMN],
          set: `${REVERT_MARK_COLUMN} = NULL`,
          where: `uploadStatus = '已上传' AND ${REVERT_MARK_COLUMN} IS NOT NULL`,
          failure: `❌ V1.1.4 ${table} 残留标记清理失败:`,
        }),
      ),
    ],
  },
  {
    version: '1.1.5',
    description: 'followUp 表新增列表索引：随访列表按保存时间取一页并统计人数时，不再逐行读取表数据',
    steps: [
      {
        index: 'followUp_list',
        on: 'followUp',
        // The sort order of the list, then all columns that its filters use.
        columns: [
          'type',
          'lastTime DESC',
          'followupDate DESC',
          'certNumId',
          'is_deleted',
          'uploadStatus',
          'divisionId',
          'nextFlupDate',
          'residentName',
        ],
        failure: 'V1.1.5: 创建索引失败（可忽略，仅影响性能）:',
        afterFailure: 'end',
      },
    ],
  },
  {
    version: '1.1.6',
    description: '清除旧版写入的无效服务器标识，并为下载合并的查找新增索引',
    steps: [
      ...[profile, followUp, commonFollowUp, familyFile].map(
        ({ table }): MigrationStep => ({
          update: table,
          needs: ['itemId'],
          set: 'itemId = NULL',
          where: `itemId IS NOT NULL AND NOT ${buildNotEmptyCondition('itemId')}`,
          failure: `❌ V1.1.6 ${table} 清除无效标识失败:`,
        }),
      ),
      ...[profile, followUp, commonFollowUp, familyFile, personSign].flatMap(createLookupIndexSteps),
    ],
  },
  {
    version: '1.1.7',
    description: '各列表与按居民查找的索引：筛选、计数和"每居民最新随访"只读索引，不再逐行读取记录',
    steps: [
      // Finds a resident's records, and the latest visit that isn't deleted.
      ...createIndexSteps('1.1.7', 'resident', {
        followUp: 'certNumId, type, followupDate DESC, is_deleted',
        commonFollowUp: 'certNumId, followupDate DESC, is_deleted',
        pushDatas: 'certNumId, examDateTamp DESC',
        chineseMedicine: 'certNumId, assesTime',
      }),
      // The sort order of each list, then all columns that its filters use.
      ...createIndexSteps('1.1.7', 'list', {
        profile:
          'lastTime DESC, is_deleted, uploadStatus, divisionId, specPopClass, compeleteRate, certNumId, residentName',
        commonFollowUp:
          'lastTime DESC, followupDate DESC, certNumId, is_deleted, uploadStatus, divisionId, nextFlupDate, residentName',
        familyFile:
          'createDate DESC, is_deleted, uploadStatus, divisionId, signingTime, headCertNum, familyMembers',
        personSign: 'lastTime DESC, is_deleted, uploadStatus, divisionId, signaTime, certNumId, residentName',
        pushDatas: 'id, is_deleted, statusName, examDateTamp, residentName',
        chineseMedicine: 'appId, is_deleted, statusName, examDateTamp, residentName',
      }),
      // The new indexes that end in `_resident` replace these.
      { dropIndex: 'followUp_latest' },
      { dropIndex: 'followUp_certNumId' },
      { dropIndex: 'commonFollowUp_latest' },
      { dropIndex: 'commonFollowUp_certNumId' },
      { dropIndex: 'commonFollowUp_certNum_followupDate' },
    ],
  },
  {
    version: '1.1.8',
    description: '新增家庭成员索引表 familyMember：按成员的随访状态筛选家庭时，不再逐户读取家庭档案',
    steps: familyMemberSteps,
  },
  {
    version: '1.1.9',
    description: '个人签约按服务器标识识别；标记旧版中已修改但未上传的家庭档案，避免被同步覆盖',
    steps: [
      {
        update: personSign.table,
        needs: ['itemId'],
        set: "itemId = CAST(data ->> '$.id' AS TEXT)",
        where: `json_valid(data) AND ${buildNotEmptyCondition("data ->> '$.id'")}`,
      },
      ...createIndexSteps('1.1.9', 'itemId', { personSign: 'itemId' }),
      {
        update: familyFile.table,
        needs: ['serverData'],
        // The server's version is unknown, so all values of the household count as changed on this device.
        set: "serverData = '{}'",
        where: `uploadStatus = '已上传' AND serverData IS NULL AND json_valid(data) AND (
          data ->> 'infoModStat' = '2' AND data ->> 'handeTime' > ifnull(data ->> 'updateTime', '')
          OR EXISTS (
            SELECT 1 FROM json_each(data, '$.contractFormList')
            WHERE type = 'object' AND value ->> 'modStat' = '2' AND ifnull(value ->> 'no', '') = ''
          )
        )`,
      },
    ],
  },
  {
    version: '1.1.10',
    description: '按居民查找的随访索引加入各筛选项：先找居民、再找其最新随访，列表不再逐条比较',
    steps: [
      { dropIndex: 'followUp_resident' },
      { dropIndex: 'commonFollowUp_resident' },
      ...createIndexSteps('1.1.10', 'resident', {
        followUp:
          'certNumId, type, followupDate DESC, is_deleted, uploadStatus, divisionId, nextFlupDate, residentName, lastTime',
        commonFollowUp:
          'certNumId, followupDate DESC, is_deleted, uploadStatus, divisionId, nextFlupDate, residentName, lastTime',
      }),
      // Few visits are unsent, so an index of only these is small.
      ...[followUp, commonFollowUp].map(
        ({ table }): MigrationStep => ({
          run: `CREATE INDEX IF NOT EXISTS ${table}_waiting ON ${table} (certNumId, uploadStatus, is_deleted)
            WHERE uploadStatus IS NOT '已上传'`,
          failure: 'V1.1.10: 创建索引失败（可忽略，仅影响性能）:',
          afterFailure: 'go on',
        }),
      ),
    ],
  },
  {
    version: '1.1.11',
    description: '记录下载内容的摘要：再次同步时，未变化的记录不再读取和比较',
    steps: [profile, followUp, commonFollowUp, familyFile, personSign].map(
      ({ table }): MigrationStep => ({
        // Clears the digest when a row changes, because it no longer matches the stored data.
        run: `CREATE TRIGGER IF NOT EXISTS ${table}_changed AFTER UPDATE ON ${table}
          WHEN NEW.digest = OLD.digest BEGIN UPDATE ${table} SET digest = NULL WHERE id = NEW.id; END`,
      }),
    ),
  },
  {
    version: '1.1.12',
    description: '体检与中医药列表的索引按现在的排序，并加入身份证号：按证件号查找不再逐行读取',
    steps: [
      { dropIndex: 'pushDatas_list' },
      { dropIndex: 'chineseMedicine_list' },
      ...createIndexSteps('1.1.12', 'list', {
        pushDatas: 'examDateTamp DESC, id DESC, is_deleted, statusName, residentName, certNumId',
        chineseMedicine: 'appId, is_deleted, statusName, examDateTamp, residentName, certNumId',
      }),
    ],
  },
  {
    version: '1.1.13',
    description: '未上传的续签不再带有上一份签约的成员标识和解约信息；等待家庭编号的个人档案有单独的原因',
    steps: [
      {
        update: familyFile.table,
        needs: ['data'],
        // Clears the member IDs that were copied from the earlier contract. By these, the server would move the members
        // from that contract to this one.
        set: `data = json_set(data, '$.contractFormList', json((
          SELECT json_group_array(json(iif(${NEW_CONTRACT_CONDITION}, json_set(value, ${EMPTY_TERMINATION_SQL}, '$.contractItemList', json((
            SELECT json_group_array(json(json_set(line.value, '$.id', 0, '$.contractorId', 0)))
            FROM json_each(contract.value, '$.contractItemList') AS line
          ))), data -> fullkey)))
          FROM json_each(data, '$.contractFormList') AS contract
        )))`,
        where: `json_valid(data) AND EXISTS (SELECT 1 FROM json_each(data, '$.contractFormList') WHERE ${NEW_CONTRACT_CONDITION})`,
      },
      {
        update: personSign.table,
        needs: ['data'],
        set: `data = json_set(data, ${EMPTY_TERMINATION_SQL}, '$.signingStatus', '')`,
        where: `json_valid(data) AND NOT ${buildNotEmptyCondition("data ->> '$.id'")} AND data ->> 'isTerminContract' != ''`,
      },
      {
        update: profile.table,
        needs: ['reason', REVERT_MARK_COLUMN],
        // Clears the mark as well. A marked row counts as missing, and would be held back until the doctor edits it.
        set: `reason = '家庭档案还没有编号，需联网与服务器核对个人档案，再重新上传', ${REVERT_MARK_COLUMN} = NULL`,
        where: "reason = '家庭档案还没有编号，重新上传个人档案后由服务器编号'",
      },
    ],
  },
  {
    version: '1.1.14',
    description: '建档时自动生成、从未填写的首次随访不再算作已随访，也不再上传：只保留下次随访日期',
    steps: [{ run: clearDayOfUntouchedVisits }],
  },
]
