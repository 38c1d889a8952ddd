'use strict';

const { test } = require('node:test');
const assert = require('node:assert');
const { Log } = require('../..');

test('a program writes its own log', () => {
  const log = new Log();
  assert.equal(log.LastErrorText, 'QuarvelLog:\r\n--QuarvelLog\r\n');
  log.Clear('import');
  log.EnterContext('row');
  log.EnterContext('empty');
  log.LeaveContext();
  log.LogData(' two words ', 'é');
  log.LogDataMax('most', 'abcdef', 3);
  log.LogDataMax('all', 'abcdef', -1);
  log.LogDataHex('hex', Buffer.from([0, 171]));
  log.LogDataHex('none', Buffer.alloc(0));
  log.LogDataBase64('base64', Buffer.from('abc'));
  log.LogInt('int', -5);
  log.LogInt64('int64', 2 ** 40);
  log.LeaveContext();
  log.LeaveContext();
  log.LogInfo('Said.');
  log.LogError('Wrong.');
  assert.equal(log.LastErrorText, ['import:', '  row:', '    two_words: é', '    most: abc...', '    all: abcdef',
    '    hex: 00AB', '    none: (empty)', '    base64: YWJj', '    int: -5', '    int64: 1099511627776', '  --row',
    '  Said.', '  Wrong.', '--import', ''].join('\r\n'));
  assert.equal(log.LastMethodSuccess, true);

  log.Clear('times');
  log.LogDateTime('gmt', true);
  log.LogTimestamp('time');
  const [, date, time] = log.LastErrorText.match(/gmt: (.*GMT)\r\n +time: (\d{1,2}:\d\d:\d\d\.\d{3})\r\n/);
  assert.ok(Math.abs(new Date(date) - Date.now()) < 5000);
  assert.ok(time);
});
