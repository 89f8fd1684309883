import { accountOperations } from '../accounts/operations.ts';
import { appearanceOperations } from '../appearance/operations.ts';
import { archiveOperations } from '../archive/operations.ts';
import { calendarOperations, googleCalendarOperations } from '../calendar/operations.ts';
import { composeOperations } from '../compose/operations.ts';
import { connectedOperations } from '../connected/operations.ts';
import { contactOperations } from '../contacts/operations.ts';
import { mailOperations } from '../mail/operations.ts';
import { noticeOperations } from '../notices/operations.ts';
import { reminderOperations } from '../reminders/operations.ts';
import { ruleOperations } from '../rules/operations.ts';
import { searchOperations } from '../search/operations.ts';
import { syncOperations } from '../sync/operations.ts';
import { translationOperations } from '../translation/operations.ts';
import { updateOperations } from '../update/operations.ts';
import { operation, type Served } from './operation.ts';
import type { StateSnapshot } from './state-snapshot.ts';

/** Every operation of the bridge, by name. Both sides take their types from here. */
export const bridgeOperations = {
  getState: operation<void, StateSnapshot>(),
  ...accountOperations,
  ...mailOperations,
  ...composeOperations,
  ...archiveOperations,
  ...appearanceOperations,
  ...searchOperations,
  ...reminderOperations,
  ...syncOperations,
  ...contactOperations,
  ...connectedOperations,
  ...calendarOperations,
  ...googleCalendarOperations,
  ...ruleOperations,
  ...noticeOperations,
  ...translationOperations,
  ...updateOperations,
};

/** The functions that the main process implements. */
export type OperationTable = Served<typeof bridgeOperations>;
export type OperationName = keyof OperationTable;
