// The protection with a vault that uses a recovery file, which the account vault never does.

#include <gtest/gtest.h>

#include "base/files.h"
#include "core/key_protection.h"
#include "core/recovery.h"
#include "support/space.h"

namespace tavro::test {
namespace {

using namespace desktop;

// What the parts below hold and how they behave.
struct Machine {
    // The starting point is a key that lies unprotected in the plain item, which is what enable
    // needs to find.
    std::optional<std::string> plain_item = kMasterKey;
    std::optional<std::string> protected_key;
    Availability availability = Availability::available;
    // This switch and the next two each break one step: protects makes the vault throw, verifies
    // makes the read-back fail, and opens makes even the right master key fail to open the data.
    bool protects = true;
    bool verifies = true;
    bool opens = true;
    // The clock in seconds. It moves only when a test changes it, so waiting times can be checked
    // without waiting.
    std::uint64_t now = 1000;
};

// Works on the test's Machine by reference. KeyProtection owns the vault, yet the test can still
// change its behaviour and look at the stored key.
struct Vault : KeyVault {
    explicit Vault(Machine& machine) : machine(machine) {}
    Availability availability() override { return machine.availability; }
    std::optional<bool> exists() override { return machine.protected_key.has_value(); }
    // The throw happens before anything is assigned, so a failed protect leaves protected_key as
    // it was.
    void protect(const std::string& key) override { machine.protected_key = machine.protects ? key : throw Error(""); }
    std::variant<std::string, UnlockFailure> unlock(std::string_view, const std::stop_token&) override {
        return machine.protected_key.value();
    }
    void remove() override { machine.protected_key.reset(); }
    bool has_recovery() override { return true; }
    bool verify(const std::string&) override { return machine.verifies; }
    Machine& machine;
};

struct PlainItem : KeyStore {
    // The reference is to the member inside the Machine. Assigning a whole new Machine changes
    // that member in place, so the reference stays good between the cases of a table.
    explicit PlainItem(Machine& machine) : item(machine.plain_item) {}
    std::optional<std::string> get() override { return item; }
    void put(const std::string& value) override { item = value; }
    void remove() override { item.reset(); }
    std::optional<bool> exists() override { return item.has_value(); }
    std::optional<std::string>& item;
};

// Stands for the encrypted data: a key is right if it is kMasterKey, and the switch opens can deny
// even that one.
struct Opener : KeyOpener {
    explicit Opener(Machine& machine) : machine(machine) {}
    bool open(const std::string& key, const std::stop_token&) override { return machine.opens && key == kMasterKey; }
    void open_unprotected(const std::stop_token&) override {}
    Machine& machine;
};

class RecoveryVault : public testing::Test {
  protected:
    // Goes through the full order: enable stores the protected copy and writes the recovery file,
    // confirm_saved lets the plain item go, and lock_now forgets the key in memory. The recovery
    // key returned is the one way back in that the tests use.
    std::string protect_and_lock() {
        const auto recovery_key = protection.enable({});
        protection.confirm_saved();
        protection.lock_now();
        return recovery_key;
    }
    // An empty text means that the key was accepted and the protection is now unlocked.
    std::string refusal_of(const std::string& typed) {
        return error_of([&] { protection.unlock_recovery(typed, {}); });
    }
    // The last line probes for a half-finished enable: if one were still pending, confirm_saved
    // would accept it instead of refusing.
    void expect_unprotected() {
        EXPECT_EQ(machine.plain_item, kMasterKey);
        EXPECT_EQ(machine.protected_key, std::nullopt);
        EXPECT_FALSE(exists(file));
        EXPECT_EQ(error_of([&] { protection.confirm_saved(); }), "nothing to confirm");
    }

    Machine machine;
    TempFolder folder;
    const std::filesystem::path file = folder.path() / "data/key.recovery";
    const std::string wrong_key = recovery::format(recovery::RecoveryKey::draw());
    // Declared last because its initialiser uses the machine, the folder and the file. Members are
    // built in the order of declaration and destroyed in reverse, so the references held by the
    // parts stay valid throughout.
    KeyProtection protection{{std::make_unique<Vault>(machine), std::make_unique<PlainItem>(machine),
                              std::make_unique<Opener>(machine), file.parent_path(), "sales",
                              [this] { return machine.now; }}};
};

TEST_F(RecoveryVault, ThePlainItemStaysUntilTheRecoveryKeyIsSaved) {
    // 16 bytes in base32 take 26 characters, and the six hyphens between the groups make 32.
    EXPECT_EQ(protection.enable({}).size(), 32u);
    EXPECT_FALSE(protection.must_stay_locked());
    protection.abort_enable();
    expect_unprotected();

    protection.enable({});
    // Turning protection off before the recovery key is confirmed must undo just as much as
    // aborting does.
    protection.disable({});
    expect_unprotected();

    protect_and_lock();
    // Once the key is confirmed, abort_enable has nothing left to undo. If it still removed the
    // protected copy or the file, the master key would be lost, as the plain item is already gone.
    protection.abort_enable();
    EXPECT_EQ(machine.plain_item, std::nullopt);
    EXPECT_TRUE(protection.must_stay_locked());
    EXPECT_TRUE(exists(file));
}

TEST_F(RecoveryVault, AFailedEnableNamesItsStepAndChangesNothing) {
    const std::pair<Machine, std::string> cases[] = {
        {{.availability = Availability::no_biometrics}, "This Mac has no Touch ID."},
        {{.protects = false}, "Could not turn protection on (the protected item was not created). Nothing changed."},
        {{.verifies = false}, "Could not turn protection on (the protected item did not read back). Nothing changed."},
        {{}, "Could not turn protection on (key.recovery was not written). Nothing changed."},
    };
    // With a file where the folder should be, key.recovery cannot be written. The first three
    // cases fail before that step, and the last one, with nothing else broken, gets as far as the
    // write.
    write_file(file.parent_path(), "a file in the folder's place");
    for (const auto& [broken, refusal] : cases) {
        machine = broken;
        EXPECT_EQ(error_of([&] { protection.enable({}); }), refusal);
        expect_unprotected();
    }
}

TEST_F(RecoveryVault, AProtectedKeyAndAnotherPlainOneNeverReplaceEachOther) {
    protection.enable({});
    const std::string other_key(64, 'f');
    // Another key now lies in the plain item. Either command would have to overwrite one of two
    // different keys, and data encrypted with the lost one could not be read again, so both must
    // refuse.
    machine.plain_item = other_key;
    EXPECT_FALSE(protection.unlock_with_copy({}));
    EXPECT_EQ(error_of([&] { protection.enable({}); }), "There is no key to protect yet.");
    EXPECT_EQ(error_of([&] { protection.disable({}); }), "Could not turn protection off. Nothing changed.");
    EXPECT_EQ(machine.protected_key, kMasterKey);
    EXPECT_EQ(machine.plain_item, other_key);
}

TEST_F(RecoveryVault, ARecoveryKeyWorksOnceUnlessItCannotBeReplaced) {
    const auto first = protect_and_lock();
    // Unlocking with a recovery key returns its successor and retires the one just used, which is
    // why the first key is refused two lines below.
    const auto second = protection.unlock_recovery(first, {}).value();
    EXPECT_FALSE(protection.must_stay_locked());
    EXPECT_EQ(refusal_of(first), "That recovery key does not open this workspace.");

    // Now the key cannot be protected anew, so no successor is returned. The used key has to go on
    // working, or the user would be left with none.
    machine.protects = false;
    EXPECT_EQ(protection.unlock_recovery(second, {}), std::nullopt);
    EXPECT_EQ(refusal_of(second), "");
}

TEST_F(RecoveryVault, ThreeMissesInARowCostThirtySeconds) {
    auto right_key = protect_and_lock();
    EXPECT_EQ(refusal_of("abc"), "That is not a recovery key.");
    refusal_of(wrong_key);
    // Two misses came before this success. It sets the count back to zero, so the loop below needs
    // three more misses to reach the wait, and the unreadable "abc" counts as one of them.
    right_key = protection.unlock_recovery(right_key, {}).value();

    for (const auto& typed : {wrong_key, std::string("abc"), wrong_key}) {
        EXPECT_EQ(protection.status().retry_in, 0u);
        refusal_of(typed);
    }
    EXPECT_EQ(protection.status().retry_in, 30u);
    machine.now += 29;
    // The third miss came at 1000 and the wait ends at 1030, so at 1029 one second is left. Even
    // the right key is refused until then.
    EXPECT_EQ(refusal_of(right_key), "Too many tries. Wait 1 seconds.");
    machine.now += 1;
    // After the wait the count has started again: one more miss does not bring a new wait, and the
    // right key is accepted straight after it.
    refusal_of(wrong_key);
    EXPECT_EQ(refusal_of(right_key), "");
}

TEST_F(RecoveryVault, OnlyAWrongKeyCountsAsAMiss) {
    const auto right_key = protect_and_lock();
    // The recovery key is right, but the master key from the file does not open the data. Four
    // attempts go past the limit of three, so the unchanged refusal shows that none was counted.
    // The same holds for a missing file below.
    machine.opens = false;
    for (int attempt = 0; attempt < 4; ++attempt)
        EXPECT_EQ(refusal_of(right_key), "That recovery key does not open this workspace.");
    remove(file);
    for (int attempt = 0; attempt < 4; ++attempt)
        EXPECT_EQ(refusal_of(right_key), "The recovery file is missing from the data folder.");
    EXPECT_TRUE(protection.must_stay_locked());
}

TEST_F(RecoveryVault, AnUnlockThatALockOvertookLeavesTheKeyLocked) {
    protect_and_lock();
    std::stop_source lock;
    // The stop is requested before the unlock begins, and the Vault above ignores its token and
    // returns the key regardless. KeyProtection must therefore check the token itself before it
    // takes the key.
    lock.request_stop();
    EXPECT_TRUE(std::holds_alternative<TouchFailure>(protection.unlock_touch(lock.get_token())));
    EXPECT_TRUE(protection.must_stay_locked());
}

}  // namespace
}  // namespace tavro::test
