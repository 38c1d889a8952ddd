'use strict';

const path = require('node:path');
const { isMainThread } = require('node:worker_threads');

const file = path.join(__dirname, process.env.QUARVEL_BUILD || 'build', 'quarvel.node');
module.exports = require(file);
void isMainThread;
