'use strict';

// What an object found out, or was given for one job, does not count for the next: after any other job it does the same as
// a fresh one.

const { test } = require('node:test');
const assert = require('node:assert');
const { BinData, Csv, Rest } = require('../..');

// What a request would be
const sent = (rest) => {
  const request = new BinData();
  rest.GetLastDebugRequest(request);
  const [head, ...body] = request.GetString('utf-8').replace(/boundary=\S+|--[-\w]+/g, '').split('\r\n\r\n');
  return [head.split('\r\n').sort(), body];
};
const restJobs = {
  form: (rest) => (rest.FullRequestFormUrlEncoded('POST', '/login'), sent(rest)),
  json: (rest) => (rest.FullRequestString('POST', '/items', '{}'), sent(rest)),
  query: (rest) => (rest.FullRequestNoBody('GET', '/items'), sent(rest)),
  multipart: (rest) => (rest.FullRequestMultipart('POST', '/files'), sent(rest)),
};

const classes = {
  Csv: {
    make: () => new Csv(),
    jobs: {
      named: (csv) => ((csv.Delimiter = ','), csv.LoadFromString('1,Anna\n2,Bert\n'), csv.SetColumnName(0, 'id'), csv.SetColumnName(1, 'name'), csv.SaveToString()),
      plain: (csv) => ((csv.Delimiter = ','), csv.LoadFromString('3,Cleo\n4,Dan\n'), [csv.NumRows, csv.SaveToString()]),
      pipes: (csv) => ((csv.Delimiter = '|'), csv.LoadFromString('1|"2'), csv.GetCell(0, 1)),
      commas: (csv) => ((csv.Delimiter = ','), csv.LoadFromString('1,"2,3"'), csv.GetNumCols(0)),
    },
  },
};
for (const type of ['', 'application/json'])
  classes[`Rest with the type "${type}"`] = {
    make: () => {
      const rest = Object.assign(new Rest(), { DebugMode: true });
      if (type) rest.AddHeader('Content-Type', type);
      rest.AddQueryParam('user', 'zoë');
      rest.PartSelector = '1';
      rest.SetMultipartBodyString('tea');
      rest.PartSelector = '0';
      return rest;
    },
    jobs: restJobs,
  };

for (const [name, { make, jobs }] of Object.entries(classes))
  test(`${name} does each job as if it were the first`, () => {
    for (const [last, job] of Object.entries(jobs)) {
      const expected = job(make());
      for (const [first, other] of Object.entries(jobs)) {
        const used = make();
        other(used);
        assert.deepEqual(job(used), expected, `${last} after ${first}`);
      }
    }
  });
