'use strict';

const { test } = require('node:test');
const assert = require('node:assert');

test('the module loads', () => assert.equal(typeof require('../..'), 'object'));
