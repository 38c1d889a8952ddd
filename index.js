'use strict';

const { existsSync } = require('node:fs');
const path = require('node:path');
const { isMainThread } = require('node:worker_threads');

const file = path.join(__dirname, process.env.QUARVEL_BUILD || 'build', 'quarvel.node');
if (!existsSync(file)) throw new Error(`${file} is not there yet: run "npm start" in ${__dirname} to build it.`);
const quarvel = require(file);

// The host runs every queued task before it lets a process go: tell them to stop.
if (isMainThread) process.on('exit', quarvel[Symbol.for('quarvel.stopTasks')]);

module.exports = quarvel;
