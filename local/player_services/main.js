// The services behind the player service, for development and tests: the table (dynalite), the identity service
// (cognito-local) and the account request, all on one port of this machine. In front of the two emulators, which accept
// anything, it checks signatures and secret hashes as the real services do, and keeps passwords out of their files.
//
//     node main.js [--port 64004] [--data FOLDER]
'use strict';

const crypto = require('node:crypto');
const { once } = require('node:events');
const fs = require('node:fs');
const http = require('node:http');
const net = require('node:net');
const os = require('node:os');
const path = require('node:path');
const { buffer } = require('node:stream/consumers');
const { parseArgs, promisify } = require('node:util');

const maxRequestSize = 2 << 20;
const deploymentFile = 'deployment.json';
// The emulators listen on sockets in the data folder, so that they cannot be reached without the checks.
const table = { socket: 'table.socket', prefix: 'DynamoDB_20120810', type: 'application/x-amz-json-1.0' };
const identity = { socket: 'identity.socket', prefix: 'AWSCognitoIdentityProviderService', type: 'application/x-amz-json-1.1' };

/** A failure in the form of the real services. */
class Refusal extends Error {
  constructor(status, type, message) {
    super(message);
    Object.assign(this, { status, type });
  }
}

// The emulators.

/** Gives the answer of an operation, or throws its refusal. */
async function call(service, operation, request) {
  const headers = {
    'content-type': service.type,
    'x-amz-target': `${service.prefix}.${operation}`,
    // The table's emulator wants to see a signature, and does not read it.
    'x-amz-date': '20000101T000000Z',
    authorization: 'AWS4-HMAC-SHA256 Credential=x, SignedHeaders=x, Signature=x',
  };
  const sent = http.request({ socketPath: service.socket, method: 'POST', headers, agent: false });
  // An emulator that refuses a long request answers and closes while the rest is still being written.
  sent.on('error', () => {});
  sent.end(JSON.stringify(request));
  const [response] = await once(sent, 'response');
  const answer = JSON.parse(await buffer(response));
  if (response.statusCode >= 400) throw new Refusal(response.statusCode, answer.__type, answer.message ?? answer.Message);
  return answer;
}

/** The identity emulator reads and writes all accounts for each request, so those take turns. */
let lastTurn = Promise.resolve();
function inTurn(work) {
  const turn = lastTurn.then(work);
  lastTurn = turn.catch(() => {});
  return turn;
}

/** Waits until the disk has a file, or the entries of a folder. */
function flush(name) {
  const handle = fs.openSync(name);
  fs.fsyncSync(handle);
  fs.closeSync(handle);
}

function replaceFile(file, text) {
  if (fs.existsSync(file) && fs.readFileSync(file, 'utf8') === text) return; // as for each sign-in
  fs.writeFileSync(`${file}.new`, text);
  flush(`${file}.new`);
  fs.renameSync(`${file}.new`, file);
  flush(path.dirname(file));
}

/** Whether a process listens on this socket. One that was killed has left the file behind. */
async function isServed(socket) {
  const client = net.connect(socket);
  try {
    await once(client, 'connect');
    return true;
  } catch {
    return false;
  } finally {
    client.destroy();
  }
}

async function startEmulators() {
  // A second start on another port would take the sockets of the first.
  if (await isServed(table.socket)) throw new Error(`Another game uses ${process.cwd()}. Set XDG_DATA_HOME to another folder.`);
  // The identity emulator would write its file in place, and a kill at that moment would cost all accounts. It would
  // also keep a token of each sign-in, which nobody uses, and read and write all of them at the next.
  require('stormdb').localFileEngine.prototype.write = async function (data) {
    for (const user of Object.values(data.Users ?? {})) user.RefreshTokens = [];
    try {
      replaceFile(this.path, this.serialize(data));
    } catch (error) {
      report(`${path.resolve(this.path)}: ${error.message}`); // the emulator's answer has no reason
      Object.assign(data, this.read()); // or each sign-in would try to store this change too, and fail
      throw error;
    }
  };
  // The table would answer before the disk has a row, and a power failure would cost what the system still holds.
  const { Level } = require('level');
  const { get, put } = Level.prototype;
  Level.prototype.put = function (key, value) { return put.call(this, key, value, { sync: true }); };
  // The emulator writes a new table as "CREATING" and then as "ACTIVE". After a kill between the two, it
  // would refuse the table for ever.
  Level.prototype.get = async function (key, options) {
    const value = await get.call(this, key, options);
    return value?.TableStatus === 'CREATING' ? { ...value, TableStatus: 'ACTIVE' } : value;
  };
  // If the table's emulator cannot open its files, it does not say why.
  const files = new Level('table');
  await files.open().catch(({ cause }) => { throw new Error(`${path.resolve('table')}: ${cause.message}`); });
  await files.close();
  const { application } = await require('cognito-local').createDefaultServer(require('pino')({ enabled: false }));
  const servers = [[table, require('dynalite')({ path: 'table', createTableMs: 0 })], [identity, http.createServer(application)]];
  for (const [{ socket }, server] of servers) {
    fs.rmSync(socket, { force: true });
    await once(server.listen(socket), 'listening');
  }
}

async function makeTable() {
  // To look for the table first, the emulator would read every row that was ever stored.
  await call(table, 'CreateTable', {
    TableName: 'gvl',
    AttributeDefinitions: [{ AttributeName: 'tableName', AttributeType: 'S' }, { AttributeName: 'ts', AttributeType: 'N' }],
    KeySchema: [{ AttributeName: 'tableName', KeyType: 'HASH' }, { AttributeName: 'ts', KeyType: 'RANGE' }],
    BillingMode: 'PAY_PER_REQUEST',
  }).catch((error) => {
    if (!error.type?.endsWith('#ResourceInUseException')) throw error;
  });
}

/** At the first start: a user pool, and secrets that exist nowhere else. */
async function makeDeployment() {
  const { UserPool } = await call(identity, 'CreateUserPool', { PoolName: 'players', UsernameAttributes: ['email'] });
  const { UserPoolClient } = await call(identity, 'CreateUserPoolClient', { UserPoolId: UserPool.Id, ClientName: 'game' });
  return {
    appClientId: UserPoolClient.ClientId,
    APP_CLIENT_SECRET: crypto.randomBytes(24).toString('hex'),
    accessKeyId: crypto.randomBytes(10).toString('hex').toUpperCase(),
    CRED_SECRET: crypto.randomBytes(20).toString('hex'),
    userPoolId: UserPool.Id,
  };
}

// The checks.

const sha256 = (data) => crypto.createHash('sha256').update(data).digest('hex');
const hmac = (key, data) => crypto.createHmac('sha256', key).update(data).digest();
const isSame = (a, b) => crypto.timingSafeEqual(hmac('', String(a)), hmac('', String(b)));

/** Signature Version 4. */
function checkSignature(deployment, { method, url, headers }, body) {
  const [, signedHeaders = ''] = /SignedHeaders=([^,]*)/.exec(headers.authorization) ?? [];
  const time = headers['x-amz-date'] ?? '';
  const scope = [time.slice(0, 8), 'us-east-1', 'dynamodb', 'aws4_request'];
  const lines = signedHeaders.split(';').map((name) => `${name}:${headers[name]}\n`).join('');
  const request = [method, url, '', lines, signedHeaders, sha256(body)].join('\n');
  const text = ['AWS4-HMAC-SHA256', time, scope.join('/'), sha256(request)].join('\n');
  const signature = hmac(scope.reduce(hmac, `AWS4${deployment.CRED_SECRET}`), text).toString('hex');
  const expected = `AWS4-HMAC-SHA256 Credential=${deployment.accessKeyId}/${scope.join('/')},` +
    `SignedHeaders=${signedHeaders},Signature=${signature}`;
  if (!isSame(headers.authorization?.replaceAll(', ', ','), expected)) {
    throw new Refusal(400, 'InvalidSignatureException', 'The request signature does not match.');
  }
}

/** What the emulator gets in place of a password, for it writes that down as it is. */
async function hashPassword(deployment, email, password) {
  return (await promisify(crypto.scrypt)(password, `${deployment.userPoolId} ${email}`, 32)).toString('hex');
}

function needTexts(...values) {
  if (!values.every((value) => typeof value === 'string' && value !== '' && value.length <= 256)) {
    throw new Refusal(400, 'InvalidParameterException', 'An e-mail address and a password are needed.');
  }
}

// The requests.

const isWrongPassword = ({ type }) => ['NotAuthorizedException', 'InvalidPasswordException'].includes(type);

async function initiateAuth(deployment, { ClientId, AuthFlow, AuthParameters }) {
  const { USERNAME, PASSWORD, SECRET_HASH } = AuthParameters ?? {};
  needTexts(USERNAME, PASSWORD);
  const secretHash = hmac(deployment.APP_CLIENT_SECRET, USERNAME + ClientId).toString('base64');
  if (ClientId !== deployment.appClientId || !isSame(SECRET_HASH, secretHash)) {
    throw new Refusal(400, 'NotAuthorizedException', 'Unable to verify secret hash for client.');
  }
  const parameters = { USERNAME, PASSWORD: await hashPassword(deployment, USERNAME, PASSWORD) };
  return inTurn(() => call(identity, 'InitiateAuth', { ClientId, AuthFlow, AuthParameters: parameters })).catch((error) => {
    // The player reads this message. It is the real service's, for a wrong password and for an unknown address.
    throw isWrongPassword(error) ? new Refusal(400, 'NotAuthorizedException', 'Incorrect username or password.') : error;
  });
}

async function createAccount(deployment, { message }) {
  const { email, pwd } = message ?? {};
  if (email === '') throw new Refusal(400, 'InvalidParameterException', 'Type an e-mail address first.');
  needTexts(email, pwd);
  // The game server's secret hash has a "?" for what is not ASCII, so such an account could never sign in.
  if (!/^[!-?A-~]+@[!-?A-~]+$/.test(email)) {
    throw new Refusal(400, 'InvalidParameterException', 'Type an address like ben@home, without blanks or accents.');
  }
  const user = { UserPoolId: deployment.userPoolId, Username: email };
  const hash = await hashPassword(deployment, email, pwd);
  const UserAttributes = [{ Name: 'custom:username', Value: email.split('@')[0] }];
  await inTurn(async () => {
    try {
      await call(identity, 'AdminCreateUser', { ...user, UserAttributes, TemporaryPassword: hash, MessageAction: 'SUPPRESS' });
    } catch (error) {
      if (error.type !== 'UsernameExistsException') throw error;
      // The game repeats a request whose answer was lost, with the same password. A kill between the two steps leaves an
      // unconfirmed, unusable account, which accepts any password here, so this request takes it over.
      const signIn = { ClientId: deployment.appClientId, AuthFlow: 'USER_PASSWORD_AUTH', AuthParameters: { USERNAME: email, PASSWORD: hash } };
      await call(identity, 'InitiateAuth', signIn).catch((failure) => {
        throw isWrongPassword(failure) ? new Refusal(409, error.type, 'This address has an account already.') : failure;
      });
    }
    await call(identity, 'AdminSetUserPassword', { ...user, Password: hash, Permanent: true });
  });
  return { message: `Welcome, ${email}.` };
}

function parseObject(text, name = 'The request') {
  try {
    const value = JSON.parse(text);
    if (typeof value === 'object' && value !== null && !Array.isArray(value)) return value;
  } catch {
    // The parser's message may quote a secret.
  }
  throw new Refusal(400, 'SerializationException', `${name} is not a valid JSON object.`);
}

async function answer(deployment, request) {
  // Browsers send this header and the game does not. Without the check, any web page could reach these services.
  if ('origin' in request.headers) throw new Refusal(403, 'AccessDeniedException', 'Requests from web pages are refused.');
  if (request.method !== 'POST') throw new Refusal(405, 'UnknownOperationException', 'Only POST is served.');
  if (!(Number(request.headers['content-length']) <= maxRequestSize)) {
    throw new Refusal(413, 'RequestEntityTooLarge', 'The request is too long, or does not say its length.');
  }
  const body = await buffer(request);
  if (request.url === '/accounts') return createAccount(deployment, parseObject(body));
  const [prefix, operation] = (request.headers['x-amz-target'] ?? '').split('.');
  if (prefix === table.prefix) {
    checkSignature(deployment, request, body);
    return call(table, operation, parseObject(body));
  }
  if (prefix === identity.prefix && operation === 'InitiateAuth') return initiateAuth(deployment, parseObject(body));
  if (prefix === identity.prefix && operation === 'GetUser') return inTurn(() => call(identity, operation, parseObject(body)));
  throw new Refusal(400, 'UnknownOperationException', 'There is no such operation.');
}

async function serve(whenReady, request, response) {
  const send = (status, json) => response.writeHead(status, { 'content-type': 'application/json' }).end(`${JSON.stringify(json)}\n`);
  try {
    send(200, await answer(await whenReady, request));
  } catch (error) {
    // The message of any other error might quote the request.
    const { status, type, message } = error instanceof Refusal ? error : new Refusal(500, 'InternalFailure', 'The request has failed.');
    send(status, { __type: type, message });
  }
}

// The start.

async function prepare(address) {
  await startEmulators();
  await makeTable();
  const deployment = fs.existsSync(deploymentFile)
    ? parseObject(fs.readFileSync(deploymentFile), path.resolve(deploymentFile))
    : await makeDeployment();
  Object.assign(deployment, { identityEndpoint: address, tableEndpoint: address });
  replaceFile(deploymentFile, `${JSON.stringify(deployment, null, 2)}\n`);
  return deployment;
}

async function main() {
  const { values } = parseArgs({ options: { port: { type: 'string' }, data: { type: 'string' } } });
  const folder = values.data ?? path.join(process.env.XDG_DATA_HOME || path.join(os.homedir(), '.local/share'), 'grovlin/player_services');
  process.umask(0o077);
  fs.mkdirSync(folder, { recursive: true });
  process.chdir(folder);

  // The port comes first: a second start fails here, before it touches the files of the first.
  const server = http.createServer();
  await once(server.listen(Number(values.port ?? 64004), '127.0.0.1'), 'listening');
  const address = `http://localhost:${server.address().port}`;
  const whenReady = prepare(address);
  server.on('request', (request, response) => serve(whenReady, request, response));
  await whenReady;
  console.log(`serving the player services at ${address}`);
}

/** Prints an error in the form of the other programs: marked, with the time of day. */
function report(text) {
  console.log(`! ${new Date().toTimeString().slice(0, 8)} ${text}`);
}

/** The playground reports this line as the reason. */
function fail(error) {
  report(`node: ${String(error?.message ?? error).split('\n')[0]}`);
  process.exit(1);
}

// Ctrl+C or a closed terminal reaches a game server at the same moment, which then needs the table for its last
// snapshot. The program that started both ends this one sooner.
if (!process.stdout.isTTY) {
  for (const signal of ['SIGINT', 'SIGHUP']) process.on(signal, () => setTimeout(process.exit, 7000));
}

// The other programs stop when nobody reads their output any more. This one prints too little to notice.
if (fs.fstatSync(1).isFIFO()) {
  const parent = process.ppid;
  setInterval(() => process.ppid === parent || process.emit('SIGHUP'), 1000).unref();
}

process.noDeprecation = true;
process.env.AWS_SDK_JS_SUPPRESS_MAINTENANCE_MODE_MESSAGE = '1';
process.on('uncaughtException', fail);
main().catch(fail);
