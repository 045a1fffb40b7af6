#pragma once

#include "core/common/source_location.h"
#include "tasks/atomic_flag.h"

namespace VizOdiziv {

// The base of writers, streams and sessions that end once, by a commit or a rollback. Whichever
// comes first calls Finalize, on whatever thread.
//
//     class Writer : Transactable {
//     public:
//         ~Writer() override { Rollback(); }  // unless it was closed
//         void Write(...) { EnsureActive(); ... }
//         void Close() { Commit(); }
//
//     private:
//         void Finalize(bool commit) override;
//     };
class Transactable {
public:
    Transactable(const Transactable&) = delete;
    Transactable& operator=(const Transactable&) = delete;
    virtual ~Transactable() = default;

protected:
    Transactable() = default;

    // Throws what Finalize throws, and ObjectInvalid after the end. A commit that fails is the end
    // too: no rollback follows.
    void Commit();

    // Does nothing after the end. What Finalize throws is traced.
    void Rollback();

    // Throws ObjectInvalid, from the place of the caller, after the end.
    void EnsureActive(Common::Here here = {}) const;

private:
    // Completes the work, or abandons it.
    virtual void Finalize(bool commit) = 0;

    AtomicFlag active_{true};
};

}  // namespace VizOdiziv
