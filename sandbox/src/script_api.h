#pragma once

namespace tavro::sandbox {

// Makes the `ctx` of a run from the functions and values of the host. It is compiled before the script, which may
// replace any global that is not taken into a constant here.
constexpr const char* script_api = R"js((function (host, given) {
    'use strict';
    const { Date, Error, Proxy, RangeError } = globalThis;
    const { isArray } = Array;
    const { parse } = JSON;
    const { defineProperty, keys } = Object;

    // The engine's own texts of dates pass over the zone that a script names, and so give another time. Here a date is
    // told as the clocks of the zone show it. Three languages are enough to calculate with and to ask a service by, and
    // options may only spell out the form that such a text has anyway.
    const dayForm = { year: 'numeric', month: '2-digit', day: '2-digit' };
    const clockForm = { hour: '2-digit', minute: '2-digit', second: '2-digit' };
    const forms = { toLocaleString: { ...dayForm, ...clockForm }, toLocaleDateString: dayForm, toLocaleTimeString: clockForm };
    for (const name of keys(forms)) {
        const plain = Date.prototype[name];
        const isForm = (options) => keys({ ...options, ...forms[name] }).every((key) => options[key] === forms[name][key]);
        const text = function (language, options) {
            if ((language === undefined && options === undefined) || isNaN(this)) return plain.call(this);
            const { timeZone = 'UTC', hour12, ...others } = options || {};
            const there = new Date(+this + host.zoneOffset(timeZone, +this));
            const [day, clock] = there.toISOString().slice(0, -5).split('T');
            const told = {
                'en-US': plain.call(there).replace(/(?<!:)\b0(?=\d[/:])/g, ''),
                'sv-SE': { toLocaleString: `${day} ${clock}`, toLocaleDateString: day, toLocaleTimeString: clock }[name],
                'en-CA': name === 'toLocaleDateString' && day,
            }[language || 'en-US'];
            const isUs = !language || language === 'en-US';
            const hasUsualHours = hour12 === undefined || hour12 === isUs;
            if (told && hasUsualHours && (keys(others).length === 0 || (!isUs && isForm(others)))) return told;
            throw new RangeError(`${name} takes no other option than timeZone here, and the languages en-US, sv-SE and, ` +
                                 'for a day, en-CA');
        };
        defineProperty(Date.prototype, name, { value: text, writable: true, configurable: true });
    }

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

    // What is no query, and headers wherever a script gives them, would be left out without a word.
    const request = (method, path, query, body, more) => {
        const isQuery = !query || (typeof query === 'object' && !isArray(query) && typeof query.headers !== 'object');
        if (!isQuery || more?.headers) {
            throw new Error(`ctx.http.${method.toLowerCase()} takes ${method === 'GET' ? '' : 'the body and then '}the query ` +
                            'as {name: value}; the connector sets the headers (`client_headers`)');
        }
        return { method, path: `${path}`, query: query || null, body: body === undefined ? null : body };
    };

    // Code that only reads may pass over a record that is gone.
    const isFailure = status => !(status >= 200 && status < 300) && (given.write || (status !== 404 && status !== 410));
    // After a failed call the host lets the code call and emit only once it has read the status.
    const watch = answer => {
        const { status, error, text } = answer;
        const read = value => ({ get() { host.overlook(null); return value; }, enumerable: true });
        defineProperty(answer, 'status', read(status));
        if (error) defineProperty(answer, 'error', read(error));
        host.overlook(error || `HTTP ${status} ${text}`);
    };

    const send = requests => {
        const answers = host.http(requests);
        for (let i = 0; i < answers.length; i++) {
            const answer = answers[i];
            if (answer && isFailure(answer.status)) watch(answer);
            if (answer?.data === null) answer.data = answer.json;
            if (answer?.headers) answer.headers = new Proxy(answer.headers, refuseUnknown);
        }
        return answers;
    };
    const call = (...parts) => send([request(...parts)])[0];

    return {
        ...given,
        get cancelled() { return host.cancelled(); },
        get cursorMoved() { return host.cursorMoved(); },
        http: {
            get: (path, query, more) => call('GET', path, query, null, more),
            post: (path, body, query, more) => call('POST', path, query, body, more),
            put: (path, body, query, more) => call('PUT', path, query, body, more),
            patch: (path, body, query, more) => call('PATCH', path, query, body, more),
            many(list) {
                if (!isArray(list) || list.length < 1 || list.length > 100) {
                    throw new Error('ctx.http.many takes a list of 1 to 100 requests');
                }
                const requests = [];
                for (let i = 0; i < list.length; i++) {
                    const { method, path, query, body } = list[i];
                    requests[i] = request(`${method || 'GET'}`, path, query, body, list[i]);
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
        state: { get: storedState, set: host.setState },
        csv: { parse: (text, { delimiter = '', decimal = '', date_order = '', header_line = '',
                               lines_below = '' } = {}) =>
                   host.csv(text, delimiter, decimal, date_order, header_line, lines_below) },
        query: (sql, params = null) => host.query(sql, params),
        emit: host.emit,
        moreRecords: reason => host.moreRecords(`${reason}`),
        log: (...values) => host.log(values),
    };
}))js";

}  // namespace tavro::sandbox
