# The JavaScript engine, with two kinds of changes that agents' scripts make necessary.
#
# It asks its interrupt handler whether to go on between the steps of a script, but not in built-in functions that walk
# long texts, arrays or trees by themselves: `Array.prototype.reverse.call({length: 2 ** 53 - 1})` would never end.
# And it aborts the process in a few cases that a script can bring about.

set(QUICKJS_DIR /usr/src/quickjs-ng)

# Replaces `old` in the text that `source` names. A later version of the engine may have no place for it.
set(ENGINE_IS_KNOWN TRUE)
function(edit source old new)
    string(REPLACE "${old}" "${new}" edited "${${source}}")
    if(edited STREQUAL "${${source}}")
        message(WARNING "This version of the JavaScript engine has no place for this change: ${new}")
        set(ENGINE_IS_KNOWN FALSE PARENT_SCOPE)
    endif()
    set(${source} "${edited}" PARENT_SCOPE)
endfunction()

file(READ ${QUICKJS_DIR}/quickjs.c engine)

# Ask sooner, and ten times sooner where built-in functions are called: each may take long.
edit(engine [[#define JS_INTERRUPT_COUNTER_INIT 10000]] [[#define JS_INTERRUPT_COUNTER_INIT 100]])
edit(engine [[
    /* better to always check stack overflow */
    if (js_check_stack_overflow(rt, sizeof(arg_buf[0]) * arg_count))]] [[
    ctx->interrupt_counter -= 10;
    if (js_check_stack_overflow(rt, sizeof(arg_buf[0]) * arg_count))]])

# Members of arrays, and of what only looks like one.
edit(engine [[
static int JS_TryGetPropertyInt64(JSContext *ctx, JSValueConst obj, int64_t idx, JSValue *pval)
{
    JSValue val;
    JSAtom prop;
    int present;
]] [[
static int JS_TryGetPropertyInt64(JSContext *ctx, JSValueConst obj, int64_t idx, JSValue *pval)
{
    JSValue val;
    JSAtom prop;
    int present;

    if (js_poll_interrupts(ctx)) {
        *pval = JS_EXCEPTION;
        return -1;
    }
]])
edit(engine [[
    prop = JS_NewAtomInt64(ctx, idx);
    if (prop == JS_ATOM_NULL)
        return JS_EXCEPTION;

    val = JS_GetProperty(ctx, obj, prop);]] [[
    if (js_poll_interrupts(ctx))
        return JS_EXCEPTION;
    prop = JS_NewAtomInt64(ctx, idx);
    if (prop == JS_ATOM_NULL)
        return JS_EXCEPTION;

    val = JS_GetProperty(ctx, obj, prop);]])
edit(engine [[
    if (psc->exception)
        return 0;

    if (psc->has_method) {]] [[
    if (psc->exception)
        return 0;
    if (js_poll_interrupts(ctx))
        goto exception;

    if (psc->has_method) {]])

foreach(search "for (; n < count; n++) {" "for (; n >= 0; n--) {")
    edit(engine "
            ${search}
                if (js_strict_eq2(" "
            ${search}
                if (js_poll_interrupts(ctx))
                    goto exception;
                if (js_strict_eq2(")
endforeach()

# Built-in iterators step through each other without a call that would look at the stack: a long chain ended the process.
edit(engine [[
    JSValue obj;

    /* fast path for the built-in iterators (avoid creating the]] [[
    JSValue obj;

    if (js_check_stack_overflow(ctx->rt, 0)) {
        JS_ThrowStackOverflow(ctx);
        goto fail;
    }
    if (js_poll_interrupts(ctx))
        goto fail;
    /* fast path for the built-in iterators (avoid creating the]])

# The names that a proxy gives are compared each with each.
foreach(loop "for(i = 1; i < len; i++) {
        if (find_prop_key(tab, i" "for(i = 0; i < len2; i++) {
        if (s->is_revoked")
    string(REPLACE "{\n" "{\n        if (js_poll_interrupts(ctx))\n            goto fail;\n" polled "${loop}")
    edit(engine "${loop}" "${polled}")
endforeach()

# One operation on numbers of a million bits takes seconds.
edit(engine [[#define JS_BIGINT_MAX_SIZE ((1024 * 1024)]] [[#define JS_BIGINT_MAX_SIZE ((64 * 1024)]])

# Trees written as JSON: one object may stand in them a million times.
edit(engine [[
    if (js_check_stack_overflow(ctx->rt, 0)) {
        JS_ThrowStackOverflow(ctx);
        goto exception;
    }

    if (JS_IsObject(val)) {
        p = JS_VALUE_GET_OBJ(val);
        cl = p->class_id;
        if (cl == JS_CLASS_STRING) {]] [[
    if (js_check_stack_overflow(ctx->rt, 0)) {
        JS_ThrowStackOverflow(ctx);
        goto exception;
    }
    if (js_poll_interrupts(ctx))
        goto exception;

    if (JS_IsObject(val)) {
        p = JS_VALUE_GET_OBJ(val);
        cl = p->class_id;
        if (cl == JS_CLASS_STRING) {]])

# Searches for long texts in long texts. Where a function cannot throw it gives up: the next step of the script ends it.
foreach(found "ret = i" "ret = 1")
    edit(engine "
            if (!string_cmp(p, p1, i, 0, v_len)) {
                ${found};" "
            if (js_poll_interrupts(ctx))
                goto fail;
            if (!string_cmp(p, p1, i, 0, v_len)) {
                ${found};")
endforeach()
edit(engine [[
static int string_indexof(JSString *p1, JSString *p2, int from)
]] [[
static int string_indexof(JSContext *ctx, JSString *p1, JSString *p2, int from)
]])
edit(engine [[string_indexof(sp,]] [[string_indexof(ctx, sp,]])
edit(engine [[
        if (j < 0 || j + len2 > len1)
            break;
]] [[
        if (j < 0 || j + len2 > len1)
            break;
        if (len2 > 100 && lre_check_timeout(ctx))
            break;
]])

# Memory may run out while code is compiled, and memory or stack while a promise is settled.
edit(engine [[
    /* first create all the child functions */]] [[
    if (dbuf_error(&fd->byte_code)) {
        JS_ThrowOutOfMemory(ctx);
        goto fail;
    }
    /* first create all the child functions */]])
edit(engine [[abort(); /* BUG */]] [[is_success = false;]])
# A script can make the engine lose an object. Its memory is returned with the rest.
edit(engine [[
    ctx->error_stack_trace_limit = js_dup(value);]] [[
    JS_FreeValue(ctx, ctx->error_stack_trace_limit);
    ctx->error_stack_trace_limit = js_dup(value);]])
edit(engine [[assert(list_empty(&rt->gc_obj_list));]] "")

# Accents on one letter are sorted by moving each one past the others. A text whose sorting was given up is never seen.
edit(engine [[
                                ctx->rt, (DynBufReallocFunc *)js_realloc_rt);
    js_free(ctx, buf);]] [[
                                ctx, (DynBufReallocFunc *)js_realloc);
    js_free(ctx, buf);]])
file(READ ${QUICKJS_DIR}/libunicode.c unicode)
edit(unicode [[static void sort_cc(int *buf, int len)]] [[int lre_check_timeout(void *opaque);

static void sort_cc(int *buf, int len, void *opaque)]])
edit(unicode [[sort_cc(buf, buf_len);]] [[sort_cc(buf, buf_len, opaque);]])
edit(unicode [[
                if (cc1 == 0)
                    break;
                k = j - 1;]] [[
                if (cc1 == 0)
                    break;
                if (j - start > 1000 && lre_check_timeout(opaque)) {
                    memset(buf, 0, len * sizeof(*buf));
                    return;
                }
                k = j - 1;]])

# All changes or none: half of them may not compile. Without them the server runs, and the sandbox's tests say what a
# script can do to it.
if(ENGINE_IS_KNOWN)
    file(CONFIGURE OUTPUT quickjs/quickjs.c CONTENT "${engine}" @ONLY)
    file(CONFIGURE OUTPUT quickjs/libunicode.c CONTENT "${unicode}" @ONLY)
    set(ENGINE_DIR ${CMAKE_CURRENT_BINARY_DIR}/quickjs)
else()
    set(ENGINE_DIR ${QUICKJS_DIR})
endif()

add_library(quickjs STATIC ${ENGINE_DIR}/quickjs.c ${ENGINE_DIR}/libunicode.c ${QUICKJS_DIR}/dtoa.c
                           ${QUICKJS_DIR}/libregexp.c)
target_include_directories(quickjs SYSTEM PUBLIC ${QUICKJS_DIR})
target_compile_definitions(quickjs PRIVATE _GNU_SOURCE)
target_compile_options(quickjs PRIVATE -w)
target_link_libraries(quickjs PUBLIC Threads::Threads m)
