// Replaces features of Windows that Wine lacks. Every Node process of the tests loads this file first.
const programs = require('node:child_process');
const { Socket } = require('node:net');

Socket.prototype.setKeepAlive = function () {
  return this;
};

// Wine's list of processes has no start times.
const withoutStart = (args) => args?.map((argument) => argument.replace(/^CreationDate,/, ''));
const { spawnSync } = programs;
programs.spawnSync = (program, args, options) => spawnSync(program, withoutStart(args), options);
const { spawn } = programs.ChildProcess.prototype;
programs.ChildProcess.prototype.spawn = function (options) {
  return spawn.call(this, { ...options, args: withoutStart(options.args) });
};
