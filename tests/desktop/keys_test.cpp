// The formats in which the master key is kept, and the programs through which it is reached.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/crypto.h"
#include "base/wrapped_key.h"
#include "core/account_vault.h"
#include "core/key_stores.h"
#include "core/recovery.h"
#include "scripted_server.h"
#include "support/variable.h"

namespace tavro::test {
namespace {

namespace fs = std::filesystem;
namespace recovery = desktop::recovery;
using desktop::UnlockFailure;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::Not;

// A fixed key of 16 bytes, so that its typed form can be compared letter by letter. The 128 bits
// fill 25 base32 characters and leave three bits for the 26th, whose two remaining bits are zero.
const recovery::RecoveryKey kRecoveryKey{unhex("000102030405060708090a0b0c0d0eff").value()};
const std::string kShare = base64url(std::string(32, 's'));

// These two were made by another implementation. When they no longer open, neither do people's keys.
const std::string kRecoveryFile =
    R"({"v":1,"nonce":"11b3e70ca43912329d972829","ct":"aa640171942987f0dd3010dd4c7575dc7100e488cd9fd4d6a248313c7)"
    R"(11446515e7042e67db0657c168e48b2c83b4868d28755eba569c72a1466130d63d4df15cde3aad6b7c5981d470a190b24ef3a1a"})";
const std::string kWrappedKey =
    "EbPnDKQ5EjKdlygpIrF2R8zxx5l63-w4aD7FwCoCETUzcPCEc5nhzce40255GF"
    "8ec7p-nrC3NYZm17qgtG9gfZKScLUqUfprGOqSQds4rK70wIYe4ZRSWW7kDd4";

TEST(RecoveryKey, IsReadHoweverItWasTypedButNeverGuessed) {
    EXPECT_EQ(recovery::format(kRecoveryKey), "AAAQ-EAYE-AUDA-OCAJ-BIFQ-YDIO-74");
    // Lower case, spaces, tabs, line ends and hyphens, even doubled, do not matter when reading.
    EXPECT_EQ(recovery::parse(" aaaqeaye\r\nAUDA ocaj-bifq\tydio--74").value().bytes, kRecoveryKey.bytes);
    // The endings are too short, too long or not the right characters. 75 has the right length,
    // but its last character sets one of the two unused bits. In 14 the digit 1 is outside the
    // base32 alphabet and must not be taken for a similar letter. A vertical tab and a no-break
    // space are not skipped like ordinary spaces.
    for (const char* ending : {"", "7", "74A", "74AA", "75", "14", "7\v4", "74=", "7\u00a04"})
        EXPECT_FALSE(recovery::parse(std::string("AAAQ-EAYE-AUDA-OCAJ-BIFQ-YDIO-") + ending)) << ending;
}

TEST(RecoveryFile, OpensOnlyUnchangedWithItsKeyAndWorkspace) {
    EXPECT_EQ(recovery::unwrap(kRecoveryFile, kRecoveryKey, "sales"), kMasterKey);
    // The workspace name is bound into the encryption, so a file moved to another workspace does
    // not open even with the right key.
    EXPECT_FALSE(recovery::unwrap(kRecoveryFile, kRecoveryKey, "other"));
    EXPECT_FALSE(recovery::unwrap(kRecoveryFile, recovery::RecoveryKey::draw(), "sales"));
    // Each pair makes one small change: another version, a version written 1.0, a nonce one byte
    // too long, an odd number of hex digits, a renamed member and text after the end. Each must
    // give no key.
    for (const auto& [from, to] : {std::pair{R"("v":1)", R"("v":2)"},
                                   {R"("v":1)", R"("v":1.0)"},
                                   {R"("nonce":")", R"("nonce":"00)"},
                                   {R"("ct":")", R"("ct":"0)"},
                                   {R"("ct")", R"("other")"},
                                   {"}", "}x"}})
        EXPECT_FALSE(recovery::unwrap(replace_all(kRecoveryFile, from, to), kRecoveryKey, "sales")) << to;
    // Here the encryption is intact and the content is wrong. 62 letters are valid hex but too
    // short, and 64 times g is the right length but not hex, so unwrap must also check what it has
    // decrypted.
    for (const auto& text : {std::string(62, 'a'), std::string(64, 'g')})
        EXPECT_FALSE(recovery::unwrap(recovery::wrap(text, kRecoveryKey, "sales"), kRecoveryKey, "sales")) << text;
}

TEST(RecoveryFile, IsOneLineThatOnlyItsOwnerReads) {
    const TempFolder folder;
    const auto file = folder.path() / "new/key.recovery";
    recovery::write(file.parent_path(), kMasterKey, kRecoveryKey, "sales");
    // 24 hex digits are a nonce of 12 bytes. 160 are 80 bytes: the 64 characters of the master key
    // and 16 more for the authentication tag.
    EXPECT_THAT(read_file(file), MatchesRegex("\\{\"v\":1,\"nonce\":\"[0-9a-f]{24}\",\"ct\":\"[0-9a-f]{160}\"\\}\n"));
    EXPECT_EQ(fs::status(file).permissions(), fs::perms(0600));
    EXPECT_NE(read_file(file), recovery::wrap(kMasterKey, kRecoveryKey, "sales")) << "a nonce was used twice";
}

TEST(WrappedKey, OpensOnlyWithItsShare) {
    // A line end after the share is accepted, as it would be there in the output of a program.
    EXPECT_EQ(wrapped_key::unwrap(kShare + "\n", kWrappedKey), kMasterKey);
    EXPECT_FALSE(wrapped_key::unwrap(desktop::new_share(), kWrappedKey));
    EXPECT_FALSE(wrapped_key::unwrap(kShare, kWrappedKey.substr(0, 16)));
    // Wrapping does not judge the text it is given. Unwrapping does, and refuses anything that is
    // not a master key.
    EXPECT_FALSE(wrapped_key::unwrap(kShare, wrapped_key::wrap(kShare, "short")));
    // The same input must give two different results, which shows that fresh random data goes into
    // each wrap.
    EXPECT_NE(wrapped_key::wrap(kShare, kMasterKey), wrapped_key::wrap(kShare, kMasterKey));
    EXPECT_EQ(error_of([] { wrapped_key::wrap(kShare + "=", kMasterKey); }), "unreadable share");
}

TEST(Slug, JoinsTheReducedNameAndALastingId) {
    const TempFolder folder;
    write_file(folder.path() / "vault-id", "0a1b2c3d4e5f\n");
    // The name is put in lower case and stripped of what a slug cannot hold: the space goes and
    // the underscore stays. If nothing is left, as with "é !", the word space takes its place, and
    // longer names are cut to 40 characters.
    EXPECT_EQ(desktop::slug_for(folder.path(), "Sales_Team 2"), "sales_team2-0a1b2c3d4e5f");
    EXPECT_EQ(desktop::slug_for(folder.path(), "é !"), "space-0a1b2c3d4e5f");
    EXPECT_EQ(desktop::slug_for(folder.path(), std::string(50, 'a')), std::string(40, 'a') + "-0a1b2c3d4e5f");

    // The g makes this stored id invalid, so a new one is drawn. Getting the same slug twice shows
    // that the new id was saved, without which the name of the workspace would change at each
    // call.
    write_file(folder.path() / "vault-id", "0a1b2c3d4e5g");
    const auto slug = desktop::slug_for(folder.path(), "a");
    EXPECT_THAT(slug, MatchesRegex("a-[0-9a-f]{12}"));
    EXPECT_EQ(desktop::slug_for(folder.path(), "a"), slug);
}

TEST(ShareFetch, ReadsTheEndOfVaultUnlock) {
    using Outcome = std::variant<std::string, UnlockFailure>;
    // Each script plays the program. Exit code 3 has two meanings told apart by the message, and
    // exit code 2 means failure even when a share was printed before it. Output that is not
    // exactly a share counts as unreachable. The third row checks the environment: the service
    // address set below must arrive empty in the program.
    const std::pair<std::string, Outcome> cases[] = {
        {"[ \"$*\" = 'vault-unlock a-1' ] && echo " + kShare, kShare},
        // The browser that the program opened holds its pipes for as long as the test's folder is there.
        {"(while [ -d \"$HOME\" ]; do sleep 0.05; done) & echo " + kShare, kShare},
        {"[ \"$TAVRO_OPEN_CMD,$TAVRO_GATEWAY_AUTH\" = xdg-open, ] && echo " + kShare, kShare},
        {"echo x" + kShare, UnlockFailure::Unreachable},
        {"echo 'the sign-in was not finished in time' >&2; exit 3", UnlockFailure::NotFinished},
        {"echo 'the Tavro service is not reachable' >&2; exit 3", UnlockFailure::Unreachable},
        {"echo " + kShare + "; echo 'this account does not hold the key' >&2; exit 2", UnlockFailure::Failed},
    };
    const TempFolder folder;
    const Variable home("HOME", folder.path()), service("TAVRO_GATEWAY_AUTH", "http://127.0.0.1.example");
    desktop::Engine engine(folder.path(), folder.path() / "tavro-core");
    desktop::CoreShareService shares(engine);
    // This runs before any script is written, so there is no program to start, and that must give
    // an outcome and not an exception.
    EXPECT_EQ(shares.fetch("a-1", engine.next_stop()), Outcome(UnlockFailure::Unreachable)) << "without a program";
    for (const auto& [script, outcome] : cases) {
        write_script(folder.path() / "tavro-core", script);
        EXPECT_EQ(shares.fetch("a-1", engine.next_stop()), outcome) << script;
    }
}

struct Item : desktop::KeyStore {
    std::optional<std::string> get() override { return value; }
    void put(const std::string& given) override { value = given; }
    void remove() override { value.reset(); }
    std::optional<bool> exists() override { return value.has_value(); }
    std::optional<std::string> value;
};

// An account service that answers as if it had kept a share.
struct Shares : desktop::ShareService {
    // Accepts any share without keeping it, so whether the account seems to hold one depends on
    // this flag alone.
    explicit Shares(bool keeps) : keeps(keeps) {}
    void put(const std::string&, const std::string&) override {}
    void remove(const std::string&) override {}
    bool exists(const std::string&) override { return keeps; }
    std::variant<std::string, UnlockFailure> fetch(const std::string&, const std::stop_token&) override {
        return UnlockFailure::Failed;
    }
    const bool keeps;
};

TEST(AccountVault, AKeyCountsAsProtectedOnlyWhileTheAccountHoldsItsShare) {
    for (const bool keeps : {true, false}) {
        desktop::AccountVault vault("sales-1", std::make_unique<Shares>(keeps), std::make_unique<Item>(),
                                    std::make_unique<Item>());
        vault.protect(kMasterKey);
        EXPECT_EQ(vault.verify(kMasterKey), keeps);
    }
}

// The keychain tool of macOS, with a file for each item. It refuses to replace an item without -U, as the real one
// does.
constexpr const char* kSecurity = R"sh(
echo "$*" >>arguments
if [ "$1" = -i ]; then read -r line; eval "set -- $line"; fi
command=$1; shift
while [ $# -gt 0 ]; do
    case $1 in -U) replace=yes;; -s) service=$2; shift;; -a) account=$2; shift;; -l) label=$2; shift;;
        -w) secret=$2; print=yes;; esac
    shift
done
item=$service.$account
case $command in
    add-*) [ -e "$item" ] && [ -z "$replace" ] && exit 45; echo "$secret" >"$item"; echo "$label" >"$item.label";;
    find-*) [ -e "$item" ] || exit 44; [ -z "$print" ] || cat "$item";;
    delete-*) rm "$item" || exit 44;;
esac)sh";

TEST(KeychainItems, AreKeptThroughTheSecurityToolWherePathHasOne) {
    const TempFolder folder;
    write_script(folder.path() / "security", kSecurity);
    // The script's folder comes first in PATH, so its security is found before a real one. The
    // system folders are still needed for the cat and rm that it calls.
    const Variable home("HOME", folder.path()), path("PATH", folder.path().string() + ":/usr/bin:/bin");
    const auto plain = desktop::plain_item(), wrapped = desktop::protected_item();

    EXPECT_EQ(wrapped->exists(), false);
    EXPECT_EQ(error_of([&] { wrapped->remove(); }), "the item was not deleted");
    wrapped->put(kWrappedKey);
    // The store accepts any text, but reading the plain item back checks its form: 63 characters
    // are not a master key and count as no item.
    plain->put(std::string(63, 'a'));
    EXPECT_EQ(plain->get(), std::nullopt) << "not a master key";
    // This replaces the item written just before. The script exits with 45 if an item is there and
    // -U is not given, so the put succeeds only with that option.
    plain->put(kMasterKey);

    EXPECT_EQ(wrapped->exists(), true);
    EXPECT_EQ(wrapped->get(), kWrappedKey);
    EXPECT_EQ(read_file(folder.path() / "tavro-data-protected.master-key.label"), "Tavro (protected)\n");
    EXPECT_EQ(read_file(folder.path() / "tavro-data.master-key"), kMasterKey + std::string("\n"));
    // The script logs its arguments at each call. The key must not be among them, since other
    // processes can read a command line, so it has to go in through standard input with -i.
    EXPECT_THAT(read_file(folder.path() / "arguments"), Not(HasSubstr(kMasterKey)));
    plain->remove();
    EXPECT_EQ(plain->get(), std::nullopt);
}

TEST(KeychainItems, WithoutAToolNothingIsReadAndNothingBelievedStored) {
    const Variable path("PATH", "/nowhere");
    const auto item = desktop::protected_item();
    EXPECT_EQ(item->get(), std::nullopt);
    // An empty optional means not known, unlike the false that the tool gave above for a missing
    // item. Taking it for false could lead to a new key over one that is merely out of reach.
    EXPECT_EQ(item->exists(), std::nullopt);
    // Storing must fail aloud, because a caller that believed the key stored might remove its
    // other copy.
    EXPECT_EQ(error_of([&] { item->put("x"); }), "No such file or directory");
}

}  // namespace
}  // namespace tavro::test
