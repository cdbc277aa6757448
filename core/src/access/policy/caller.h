#pragma once

#include <optional>
#include <stop_token>
#include <vector>

#include "policy/effective.h"
#include "policy/sight.h"
#include "store/people.h"
#include "store/store.h"

namespace tavro {

// The name under which an administrator's changes are recorded.
inline constexpr const char* kAdministrator = "admin";

// The caller of one operation: who asks, and what they may see of the workspace. Whoever receives a request makes this
// value once and passes it down. What it tells is found out at the first question and holds from then on, so that all
// parts of the operation judge by the same policies, and one that asks nothing pays nothing. One thread uses it at a
// time.
class Caller {
  public:
    // Bound by the policies of the person's teams and of their agent client.
    Caller(Store& store, Person person);
    // Bound as the preview says.
    Caller(Store& store, Person person, PolicyPreview preview);
    // The same, for a request whose sender may give up.
    Caller(Store& store, Person person, std::stop_token cancel);
    // Bound by no policy, whatever a team or an agent client says: an administrator, or a schedule that a person
    // enabled.
    static Caller unbound(Store& store, Person person);
    // The administrator, who is bound by nothing.
    static Caller administrator(Store& store, std::string name = kAdministrator);

    // The same caller at a later moment: it finds out everything anew. A job that outlives its request takes a copy,
    // and so does an operation that goes on after it has changed the tables.
    Caller(const Caller& other);
    Caller& operator=(const Caller&) = delete;

    // The same caller, from whom these entries are hidden too.
    Caller also_hiding(const std::vector<std::string>& entries) const;

    Store& store;
    const Person person;
    // Raised once nobody waits for the answer: whatever is only read for it then ends. A copy has none.
    const std::stop_token cancel;

    const std::vector<BindingPolicy>& policies() const;
    const EffectivePolicy& policy() const;
    const Sight& sight() const;
    // Whether the caller reads the data as it is stored: they have no hidden entry, and no policy applies.
    bool sees_everything() const { return person.hidden.empty() && policies().empty(); }
    // The policies and hidden entries that keep something from the caller, as a text; empty when they see everything.
    std::string restrictions() const;
    // Whose entries alone the caller reads in a list whose entries may hold any value: their own. Absent when they see
    // everything, and so everybody's entries.
    std::optional<std::string> only_author() const;

  private:
    const PolicyPreview preview_;
    mutable std::optional<std::vector<BindingPolicy>> policies_;
    mutable std::optional<EffectivePolicy> policy_;
    mutable std::optional<Sight> sight_;
};

// Refuses whoever is kept from something. For decisions on what others see, or they themselves: who is in which team,
// which version of a policy is in force, which script masks a column.
void require_full_sight(const Caller& caller);

// Refuses whoever is kept from something and has not the right `govern`. For what people read of teams and scripts in
// the console: it names hidden tables, and tells how their values are masked.
void require_governing_sight(const Caller& caller);

}  // namespace tavro
