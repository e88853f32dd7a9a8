// Replaces features of Windows that Wine lacks. Every Node process of the tests loads this file first.
const { Socket } = require('node:net');

Socket.prototype.setKeepAlive = function () {
  return this;
};
