// The members of what should be a list, without the null ones. An answer may lack the list, or hold something else.
export function listOf(value) {
    return Array.isArray(value) ? value.filter((member) => member !== null && member !== undefined) : [];
}
