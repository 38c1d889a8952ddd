'use strict';

const path = require('node:path');
const { isMainThread } = require('node:worker_threads');

const folder = process.env.QUARVEL_BUILD || 'build';
const quarvel = require(path.join(__dirname, folder, 'quarvel.node'));

// The host runs every queued task before it lets a process go: tell them to stop.
if (isMainThread) process.on('exit', quarvel[Symbol.for('quarvel.stopTasks')]);

module.exports = quarvel;
