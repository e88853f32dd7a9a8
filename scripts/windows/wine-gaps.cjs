// What Wine lacks and programs of Windows count on. Every Node of the tests loads this first.
const { Socket } = require('node:net');

Socket.prototype.setKeepAlive = function () {
  return this;
};
