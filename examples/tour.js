'use strict';

const quarvel = require('..');

console.log(`quarvel has ${Object.keys(quarvel).length} classes.`);
