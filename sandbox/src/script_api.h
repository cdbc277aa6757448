#pragma once

namespace tavro::sandbox {

// Makes the `ctx` of a run from the functions and values of the host. It is compiled before the script, which may
// replace any global that is not taken into a constant here.
constexpr const char* script_api = R"js((function (host, given) {
    'use strict';
    const { Error, Proxy } = globalThis;
    const { isArray } = Array;
    const { parse } = JSON;
    const { defineProperty } = Object;

    // A loop over pages that asks for a header which never comes would end after the first one.
    const refuseUnknown = {
        get(headers, name) {
            if (typeof name === 'symbol' || name in headers || name === 'toJSON' || name === 'then') return headers[name];
            const known = { 'content-type': 'content-type', link: 'link', retry_after: 'retry_after',
                            'retry-after': 'retry_after' }[name.toLowerCase()];
            if (known) return headers[known];
            throw new Error(`no header '${name}': a script gets content-type, link and retry_after`);
        },
    };

    // Reads as its text too, since older scripts parse what they get.
    const storedState = () => {
        const stored = host.getState();
        if (stored === null || stored[0] !== '\x1e') return stored;
        const text = stored.slice(1), value = parse(text);
        return typeof value === 'object' && value ? defineProperty(value, 'toString', { value: () => text }) : value;
    };
    const state = new Proxy({ get: storedState, set: host.setState }, {
        set() { throw new Error('ctx.state is changed by ctx.state.set(value)'); },
    });

    const request = (method, path, query, body) => {
        if (query && typeof query.headers === 'object') {
            throw new Error(`ctx.http.${method.toLowerCase()} takes ${method === 'GET' ? '' : 'the body and then '}the query ` +
                            'as {name: value}; the connector sets the headers (`client_headers`)');
        }
        return { method, path: `${path}`, query: query || null, body: body === undefined ? null : body };
    };
    const send = requests => {
        const answers = host.http(requests);
        for (let i = 0; i < answers.length; i++) {
            const answer = answers[i];
            if (answer?.data === null) answer.data = answer.json;
            if (answer?.headers) answer.headers = new Proxy(answer.headers, refuseUnknown);
        }
        return answers;
    };
    const call = (...parts) => send([request(...parts)])[0];

    return {
        ...given,
        get cancelled() { return host.cancelled(); },
        http: {
            get: (path, query) => call('GET', path, query),
            post: (path, body, query) => call('POST', path, query, body),
            put: (path, body, query) => call('PUT', path, query, body),
            patch: (path, body, query) => call('PATCH', path, query, body),
            many(list) {
                if (!isArray(list) || list.length < 1 || list.length > 100) {
                    throw new Error('ctx.http.many takes a list of 1 to 100 requests');
                }
                const requests = [];
                for (let i = 0; i < list.length; i++) {
                    const { method, path, query, body } = list[i];
                    requests[i] = request(`${method || 'GET'}`, path, query, body);
                }
                return send(requests);
            },
        },
        mcp: {
            call(tool, args = {}) {
                const answer = call('MCP', tool, null, args);
                if (answer.status === 0 || answer.error) throw new Error(answer.error || 'MCP call failed');
                const { content, structured, isError } = answer;
                return { content: content || [], structured: structured === undefined ? null : structured,
                         isError: !!isError };
            },
        },
        get state() { return state; },
        set state(value) { state.value = value; },
        csv: { parse: (text, { delimiter = '', decimal = '' } = {}) => host.csv(text, delimiter, decimal) },
        query: (sql, params = null) => host.query(sql, params),
        emit: host.emit,
        log: (...values) => host.log(values),
    };
}))js";

}  // namespace tavro::sandbox
