/**
 * Computes a timesheet reply from fixed figures, with neither server nor database behind it. The
 * days run from 1 January 2026 UTC in steps of 24 hours, and one helper scales the sums of a day
 * to an average or a total. The same number of days therefore gives the same reply.
 */
const HOUR = 3_600_000;
const FIRST_DAY = Date.UTC(2026, 0, 1);
const ZONES = [1, 2, 3];

/** What the server answers about ten people who were in three zones each day, which have rates of their own. */
export function timesheetOf(days: number) {
  const calendar = Array.from({ length: days }, (_, place) => FIRST_DAY + place * 24 * HOUR);
  // Three zones of 3 hours make up the 9 hours of a day. For 31 days that is 279 hours, 93 in each
  // zone.
  const sums = (times: number) => ({
    stricly: times * 9 * HOUR,
    floating: times * 9 * HOUR,
    imperfections: 0,
    overhours: times * HOUR,
    totalRate: { stricly: times * 450.5, floating: times * 450.5 },
    stricklyByEntity: Object.fromEntries(ZONES.map((zone) => [zone, times * 3 * HOUR])),
    rateByEntitys: ZONES.map((zone) => ({ entityId: String(zone), entityRateSum: times * 150.25 })),
  });
  // The nulls stand after the spread, so that they replace the zero in the sums. Each person comes
  // a minute later than the one before: the first at 08:00 UTC, the tenth at 08:09.
  const dayOf = (day: number, person: number) => ({
    ...sums(1),
    imperfections: null,
    lateness: null,
    earlyDepartures: null,
    firstEventTime: day + 8 * HOUR + person * 60_000,
    lastEventTime: day + 17 * HOUR,
  });
  const employees = Array.from({ length: 10 }, (_, person) => ({
    employeeInfo: {
      id: person + 1,
      fullName: `Person ${person + 1}`,
      department: "Department 1",
      rateForHour: { 1: 50, 2: 50.5, 3: null },
      employeesVisitedEntitys: ZONES,
    },
    average: sums(1),
    inTotal: { ...sums(days), lateness: 0, earlyDepartures: 2 },
    eventsByDate: Object.fromEntries(calendar.map((day) => [day, dayOf(day, person)])),
  }));
  // The newest day comes first here. toReversed makes a copy and leaves the calendar itself in its
  // order.
  return { code: 200, data: { calendar: calendar.toReversed(), employees, recordsTotal: 300 } };
}
