#include "io/transactable.h"

#include "core/common/tracing.h"
#include "tasks/messages.h"

namespace VizOdiziv {

using Common::Error;

void Transactable::Commit() {
    if (!active_.TrySet(false)) throw Error(Messages::ObjectInvalid);
    Finalize(true);
}

void Transactable::Rollback() {
    if (active_.TrySet(false)) Common::TraceExceptionOf([this] { Finalize(false); });
}

void Transactable::EnsureActive(Common::Here here) const {
    if (!active_.IsSet()) throw Error(Common::RaisedText(Messages::ObjectInvalid, here));
}

}  // namespace VizOdiziv
