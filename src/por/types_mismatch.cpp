#include "por/types_mismatch.h"

#include "core/common/stack_trace.h"
#include "core/common/tracing.h"
#include "por/module_error.h"

namespace Por::Util::Detail {

using Common::RaisedText;

namespace {

void TraceStack(const char* maker) {
    Common::TraceCommonMessage(2, 0, 0, Common::Format(Messages::StackLogging, maker));
    size_t index = 0;
    for (const std::string& frame : Common::DumpStackTrace())
        Common::TraceCommonMessage(2, 0, 0, Common::Format(Messages::StackFrame, index++, frame));
}

}  // namespace

Common::Error MakeTypeMismatchError(Common::Here here) {
    TraceStack("Por::Util::Detail::MakeTypeMismatchError");
    return ModuleError(RaisedText(Messages::StructureMismatch, here));
}

Common::Error MakeTypeMismatchError(ValueType expected, ValueType actual, Common::Here here) {
    TraceStack("Por::Util::Detail::MakeTypeMismatchError");
    return ModuleError(RaisedText(Messages::TypeMismatch, here), GetValueTypeName(expected),
                       GetValueTypeName(actual));
}

Common::Error MakePropertyTypeMismatchError(const Title& name, ValueType expected, ValueType actual,
                                            Common::Here here) {
    TraceStack("Por::Util::Detail::MakePropertyTypeMismatchError");
    return ModuleError(RaisedText(Messages::PropertyTypeMismatch, here), name,
                       GetValueTypeName(expected), GetValueTypeName(actual));
}

void ThrowTypeMismatchError(Common::Here here) { throw ModuleError(MakeTypeMismatchError(here)); }

void ThrowTypeMismatchError(ValueType expected, ValueType actual, Common::Here here) {
    throw ModuleError(MakeTypeMismatchError(expected, actual, here));
}

}  // namespace Por::Util::Detail
