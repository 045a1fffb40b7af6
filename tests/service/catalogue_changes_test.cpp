#include "service/catalogue_changes.h"

#include <gtest/gtest.h>

#include "por/units_text.h"

namespace Dml::Operation {
namespace {

template <class Operation>
std::string TextOfDefault() {
    return Por::TextOf(Operation().Branch());
}

TEST(Operations, BeginWithAKeyAndTheirEmptyProperties) {
    EXPECT_EQ(TextOfDefault<Definition>(),
              "{ID:guid<Nil:nil><PrimaryKey:nil>}<Is:Dml::Operation::Definition>");
    EXPECT_EQ(TextOfDefault<UpdateByPattern>(),
              "{ID:guid<Nil:nil><PrimaryKey:nil>,Patch:nil<Nil:nil>,Pattern:nil<Nil:nil>}"
              "<Is:Dml::Operation::Definition><Is:Dml::Operation::UpdateByPattern>");
    EXPECT_EQ(TextOfDefault<BatchOperation>(),
              "{ID:guid<Nil:nil><PrimaryKey:nil>,Operations:[]<Nil:nil>}"
              "<Is:Dml::Operation::BatchOperation><Is:Dml::Operation::Definition>");
}

}  // namespace
}  // namespace Dml::Operation
