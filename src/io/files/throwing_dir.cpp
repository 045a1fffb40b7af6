/*
 * Turns the errors that a directory iterator keeps in itself into exceptions, by checking it after
 * each step or query.
 */
#include "io/files/throwing_dir.h"

#include "io/files/messages.h"

namespace VizOdiziv {

IDirIterator::IDirIterator(std::unique_ptr<Common::i_dir::iterator> entry)
    : entry_(std::move(entry)) {
    Common::EnsureFileObjectNotNull(entry_.get());
    Common::EnsureFileValid(*entry_);
}

void IDirIterator::Next() {
    entry_->Next();
    // The end of the entries has to pass this check, since IsEnd looks for it afterwards.
    Common::EnsureFileValid(*entry_);
}

std::unique_ptr<Common::file_identifier> IDirIterator::ID() {
    auto identifier = entry_->GetIdentifier();
    if (!identifier) throw Common::Error(Messages::FileIdNull).AddReason(entry_->TakeError());
    return identifier;
}

Common::String IDirIterator::FileName() {
    return Common::EnsurePathIdentified(Checked(entry_->GetName()), *entry_);
}

Core::Optional<Common::String> IDirIterator::SymbolicLinkTarget() {
    Common::String target = Checked(entry_->GetSymLinkTarget());
    // Errors were thrown above, so an empty target means no link.
    if (target.empty()) return {};
    return target;
}

}  // namespace VizOdiziv
