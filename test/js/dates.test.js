'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const { DtObj, JsonObject, QvDateTime } = require('../..');

const at = (seconds) => {
  const time = new QvDateTime();
  time.SetFromUnixTime64(false, seconds);
  return time;
};

test('a time comes back in every form it was set from', () => {
  process.env.TZ = 'Europe/Berlin';
  const seconds = 1630581300;  // 2021-09-02 11:15:00 UTC
  const time = at(seconds);
  const forms = {
    SetFromDateTime: [false, new Date(seconds * 1000)],
    SetFromDateTimeTicks: [false, time.GetAsDateTimeTicks(false)],
    SetFromOleDate: [false, time.GetAsOleDate(false)],
    SetFromDosDate: [true, time.GetAsDosDate(true)],
    SetFromDtObj: [time.GetDtObj(true)],
    SetFromNtpTime: [seconds + 2208988800],
    SetFromRfc822: ['Thu, 02 Sep 2021 13:15:00 +0200'],
    SetFromTimestamp: ['210902111500Z'],
    DeSerialize: ['2021 9 2 11 15 0 1'],
  };
  for (const [name, args] of Object.entries(forms)) {
    const other = new QvDateTime();
    assert.ok(other[name](...args), name);
    assert.equal(other.GetAsUnixTime(false), seconds, name);
  }
  const json = new JsonObject(), fields = new DtObj();
  json.AppendInt('early', -86400);
  assert.ok(json.DateOf('early', time) && time.GetAsUnixTime(false) === -86400);
  json.AppendInt('at', seconds);
  assert.ok(json.DateOf('at', time) && json.DtOf('at', true, fields));
  assert.deepEqual([time.GetAsUnixTime(false), fields.Hour], [seconds, 13]);
  assert.equal(time.GetAsDateTimeTicks(false), 637661781000000000);
  assert.equal(at(Date.UTC(2040, 1, 29) / 1000).GetAsDosDate(false), (60 << 25) + (2 << 21) + (29 << 16));
  assert.equal(time.GetAsRfc822(true), 'Thu, 02 Sep 2021 13:15:00 +0200');
  assert.equal(time.GetAsRfc822(false), 'Thu, 02 Sep 2021 11:15:00 GMT');
  assert.equal(time.GetAsTimestamp(true), '2021-09-02T13:15:00+02:00');
  assert.equal(time.GetAsIso8601('mm/MM YYYY-MM-DDThh:mm:ssTZD', true), '15/09 2021-09-02T13:15:00+0200');
  assert.equal(time.Serialize(), '2021 9 2 11 15 0 1');
  assert.deepEqual([time.IsDst, time.UtcOffset], [1, 7200]);
  assert.equal(time.GetAsUnixTimeStr(true), String(seconds + 7200));
  time.SetFromTimestamp('700101000000Z');
  assert.equal(time.GetAsRfc822(false), 'Wed, 01 Jan 2070 00:00:00 GMT');
  for (const [date, year] of [['1865', 1865], ['65', 1965], ['105', 2005]]) {
    time.SetFromRfc822(`14 Apr ${date} 22:13:00 GMT`);
    assert.equal(time.GetAsTimestamp(false), `${year}-04-14T22:13:00Z`);
  }
  assert.equal(time.SetFromRfc822('nonsense'), false);
  assert.match(time.LastErrorText, /Returning current date\/time/);
});

// The host judges: gaps, hours that come twice, half-hour zones, times before 1970.
test('local times agree with the host in all zones', () => {
  for (const zone of ['Europe/Berlin', 'Asia/Kolkata', 'America/St_Johns', 'Pacific/Apia', 'UTC']) {
    process.env.TZ = zone;
    const now = new QvDateTime();
    now.SetFromDosDate(true, 0);
    assert.ok(Math.abs(now.GetAsUnixTime(false) - Date.now() / 1000) < 60, zone);
    for (const start of ['1965-06-01', '2011-12-29', '2021-03-28', '2021-10-31', '2021-11-07', '2120-07-01']) {
      for (let minutes = 0; minutes < 2 * 1440; minutes += 30) {
        const date = new Date(Date.parse(start) + minutes * 60000);
        const time = new QvDateTime();
        time.SetFromDateTime(true, date);
        const fields = time.GetDtObj(true);
        const where = `${zone} ${date.toISOString()}`;
        assert.deepEqual([fields.Day, fields.Hour, fields.Minute],
          [date.getDate(), date.getHours(), date.getMinutes()], where);
        assert.equal(+time.GetAsDateTime(true), +date, where);
        // A time typed in, which may be one of two or none at all.
        fields.Utc = false;
        time.SetFromDtObj(fields);
        assert.equal(+time.GetAsDateTime(false),
          +new Date(fields.Year, fields.Month - 1, fields.Day, fields.Hour, fields.Minute), where);
      }
    }
  }
  process.env.TZ = 'UTC';
});

test('times are moved and compared', () => {
  const time = new QvDateTime();
  time.AddDays(1);
  assert.deepEqual([time.ExpiresWithin(2, ' Days'), time.ExpiresWithin(3, 'hours')], [true, false]);
  time.AddSeconds(-2 * 86400);
  assert.deepEqual([time.OlderThan(23, 'hour'), time.OlderThan(25, 'hour')], [true, false]);
  assert.equal(at(1000).DiffSeconds(at(400)), 600);
  assert.equal(at(0).DiffSeconds(at(2 ** 31 + 5)), 0);
});

test('a DtObj holds any number and writes valid ones', () => {
  const date = new DtObj();
  assert.equal(date.Serialize(), '1900 1 1 0 0 0 0');
  date.StructTmYear = 121;
  date.Month = 14;
  assert.equal(date.StructTmMonth, 13);
  assert.equal(date.Serialize(), '2021 12 1 0 0 0 0');
  assert.equal(date.DeSerialize('2021 9 2 11 15 0'), false);
  assert.ok(date.DeSerialize('2021 9 2 11 15 0 5'));
  assert.equal(date.Utc, true);
  assert.ok(date.DeSerialize(' 2021 9 2 13 15 0 1') && date.Utc);
  assert.equal(date.DeSerialize('20210902131500'.repeat(5)), false);
});
