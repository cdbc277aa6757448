/*
 * Builds the page that ends a browser sign-in as one HTML document, from a fixed template. The
 * caller's texts are escaped on their way in, while style, tiles and script are the program's own
 * markup and go in as they are. The host picks the emblem, and the outcome picks the badge and the
 * hint.
 */
#include "link/result_page.h"

#include <fmt/format.h>

#include "base/text.h"
#include "embedded/result_page_style.h"

namespace tavro {

namespace {

// A format string, so single braces are placeholders; style and script come in as arguments, where
// their own braces do no harm. `next` and `script` bring their own line break and leave no blank
// line when empty.
constexpr std::string_view kDocument = R"(<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width,initial-scale=1">
{next}<title>Tavro</title>
<style>
{style}</style>
</head>
<body>
<main>
<div class="pair">{pair}</div>
<h1>{title}</h1>
<p>{message}</p>
<p class="hint">{hint}</p>
<div class="brand">TAVRO</div>
</main>
{script}</body>
</html>
)";

// A browser lets a script close only a tab that a script opened, so the page first opens itself.
constexpr std::string_view kClosingScript = R"(<script>
setTimeout(function () {
  try { window.open("", "_self"); } catch (refused) {}
  try { window.close(); } catch (refused) {}
}, 900);
</script>
)";

// The delimiter `svg` is needed because the text contains a parenthesis followed by a quote, in
// `transform`, which would end a plain raw string.
constexpr std::string_view kOwnTile = R"svg(<div class="tile m" aria-hidden="true"><svg viewBox="0 0 40 40">
<rect width="40" height="40" rx="10.3704" fill="#5e4dff"/>
<path d="M4.5 5.5c0 3.5 2.5 5 7.5 5s7.5-1.5 7.5-5M12 10.5V19" transform="translate(4.4 4.4) scale(1.3)"
 fill="none" stroke="#fff" stroke-width="2.75" stroke-linecap="round"/>
</svg></div>)svg";

// `domain` is in lower case and stands for its subdomains too. `size` is the side of the square
// view box in which `shapes` is drawn.
struct Brand {
    std::string_view domain;
    int size;
    std::string_view shapes;
};

// Plain shapes of our own in each service's colour, not the services' trade marks.
constexpr Brand kBrands[] = {
    {"posthog.com", 24, R"(<path d="M2 20 12 4l10 16z" fill="#F54E00"/>)"},
    {"granola.ai", 32, R"(<circle cx="16" cy="16" r="13"/>)"},
    {"notion.com", 24, R"(<path d="M3 3h18v18H3zM7 7v10h10V7z" fill="#000000"/>)"},
    {"atlassian.com", 24, R"(<path d="m12 2 10 10-10 10L2 12z" fill="#0052CC"/>)"},
    {"slack.com", 24, R"(<path d="M3 4h18v6H3zM3 14h18v6H3z" fill="#4A154B"/>)"},
    {"supabase.com", 24, R"(<path d="m12 2 9 5v10l-9 5-9-5V7z" fill="#3FCF8E"/>)"},
    {"stripe.com", 24, R"(<path d="M4 3h6v18H4zM14 3h6v18h-6z" fill="#635BFF"/>)"},
    {"amplitude.com", 24,
     R"(<rect x="2" y="2" width="20" height="20" rx="5" fill="#1E61F0"/>)"
     R"(<path d="M6 12q3-7 6 0t6 0" fill="none" stroke="#fff" stroke-width="2" stroke-linecap="round"/>)"},
};

// Leading "mcp." labels are skipped, as they would give many services the same letter: "mcp.acme"
// gives "A", and "mcp." alone gives "?". Escaping comes last, since the first character of an
// escaped text could be a bare "&".
std::string initial_of(std::string_view host) {
    constexpr std::string_view kCommonLabel = "mcp.";
    while (host.starts_with(kCommonLabel)) host.remove_prefix(kCommonLabel.size());
    return host.empty() ? "?" : html_escape(upper(first_chars(host, 1)));
}

std::string emblem_of(const std::string& host) {
    // The dot in front makes "mcp.slack.com" match but not "myslack.com". The host must be in
    // lower case, which `tiles` sees to.
    for (const auto& brand : kBrands)
        if (host == brand.domain || host.ends_with(fmt::format(".{}", brand.domain)))
            return fmt::format(R"(<svg viewBox="0 0 {0} {0}">{1}</svg>)", brand.size, brand.shapes);
    return initial_of(host);
}

std::string tiles(const ResultPage& page) {
    if (page.host.empty()) return std::string(kOwnTile);
    return fmt::format(R"(<div class="tile" aria-hidden="true">{}</div>)"
                       R"(<div class="link"><i></i><div class="{}" aria-hidden="true">{}</div><i></i></div>{})",
                       emblem_of(lower(page.host)), page.ok ? "badge" : "badge no", page.ok ? "✓" : "!", kOwnTile);
}

}  // namespace

std::string oauth_result_page(const ResultPage& page) {
    // The relay passes no header with which a browser would be led on.
    const auto next = page.next.empty() ? ""
                                        : fmt::format(
                                              "<meta name=\"referrer\" content=\"no-referrer\">\n"
                                              "<meta http-equiv=\"refresh\" content=\"0;url={}\">\n",
                                              html_escape(page.next));
    // A page that leads on says so whatever `ok` is; the outcome matters just for one that stays.
    const auto* hint = !next.empty() ? "Your browser goes on by itself."
                       : page.ok     ? "You can close this tab and go back to Tavro."
                                     : "Go back to Tavro and try again.";
    return fmt::format(kDocument, fmt::arg("next", next), fmt::arg("style", embedded::result_page_style),
                       fmt::arg("pair", tiles(page)), fmt::arg("title", html_escape(page.title)),
                       fmt::arg("message", html_escape(page.message)), fmt::arg("hint", hint),
                       fmt::arg("script", page.close ? kClosingScript : ""));
}

net::Response oauth_result_response(const ResultPage& page) {
    return {.headers = {{"content-type", "text/html; charset=utf-8"}}, .body = oauth_result_page(page)};
}

}  // namespace tavro
