export { prepareBedrock, updateBedrockServer } from './servers';
export { alignTransport } from './transport';
