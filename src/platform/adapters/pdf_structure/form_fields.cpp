/*
 * Finds what form fields show and mends the links between them. TakeUnseenTexts gets a widget's
 * text from ShownText and passes over widgets whose appearance can stay; for the others FormText
 * adds box, colours and alignment, and DefaultStyle the font. SignedFields and MendForm walk the
 * fields with a stack of open members and a set of those already seen, so that shared members and
 * loops come to an end. MendForm changes the document in place, and TakeUnseenTexts does so by
 * hiding widgets.
 */
#include "platform/adapters/pdf_structure/form_fields.h"

#include <algorithm>
#include <functional>
#include <iterator>

namespace pixolan {

namespace {

// Whether the library can mend the appearance. It only writes a single line in ASCII letters, in place of the
// content between two marks.
bool IsMended(QPDFFormFieldObjectHelper field, const QString& value, const TObject& look) {
    constexpr int Others = ff_tx_multiline | ff_tx_password | ff_tx_comb;
    const auto isEnglish = [](QChar letter) { return letter >= ' ' && letter <= '~'; };
    // A button counts as mended whatever its appearance holds. A text field with one of the three
    // flags never does, even if its value is plain ASCII.
    return field.getFieldType() == "/Btn" ||
           (!(field.isText() && (field.getFlags() & Others)) && std::ranges::all_of(value, isEnglish) &&
            BytesOf(look).contains("BMC"));
}

bool IsList(QPDFFormFieldObjectHelper field) {
    return field.isChoice() && !(field.getFlags() & ff_ch_combo);
}

// Returns the lines of a list from the one to which it was scrolled. `chosen` gets the indexes of the chosen
// lines.
QStringList ListLines(QPDFFormFieldObjectHelper field, std::vector<int>* chosen = nullptr) {
    constexpr int Most = 1000;
    TObject value = field.getValue();
    QStringList wanted, lines;
    for (const TObject& name : value.isArray() ? Items(value) : std::vector{value})
        wanted << TextOf(name);
    const std::vector<TObject> options = Items(field.getInheritableFieldValue("/Opt"));
    // The start is limited as a double before the cast, so a negative /TI starts at 0 and one
    // behind the end gives no lines.
    const double first = std::max(NumberOf(field.getInheritableFieldValue("/TI")), 0.0);
    for (size_t i = size_t(std::min(first, double(options.size()))); i < options.size(); ++i) {
        if (lines.size() == Most)
            break;
        const std::vector<TObject> names = Items(options[i]);
        const QString name = TextOf(names.empty() ? options[i] : names.front());
        // Lines are matched by the stored name, the first of a pair, though the last is shown. The
        // index counts from the first returned line: with /TI 3, a chosen option 5 gives 2. So it
        // must be taken before the line is added.
        if (chosen && wanted.contains(name))
            chosen->push_back(int(lines.size()));
        lines << TextOf(names.empty() ? options[i] : names.back());
    }
    return lines;
}

// Returns an empty text for fields of other kinds, and for buttons that are off.
QString ShownText(QPDFAnnotationObjectHelper widget, QPDFFormFieldObjectHelper field) {
    const QString value = TextOf(field.getValue());
    if (field.isText())
        return field.getFlags() & ff_tx_password ? QString(value.size(), '*') : value;
    if (IsList(field))
        return ListLines(field).join('\n');
    if (field.isChoice()) {
        // The file may store another name than the one that is shown.
        for (const TObject& option : Items(field.getInheritableFieldValue("/Opt")))
            if (const std::vector<TObject> names = Items(option);
                names.size() == 2 && TextOf(names[0]) == value)
                return TextOf(names[1]);
        return value;
    }
    const std::string state = widget.getAppearanceState();
    if (!(field.isCheckbox() || field.isRadioButton()) || state.empty() || state == "/Off")
        return {};
    // The sign is named by its letter in the font ZapfDingbats.
    const QString sign = TextOf(Key(Key(widget.getObjectHandle(), "/MK"), "/CA"));
    // An empty sign would be found at 0 and "ln" at 1, hence the test for a single letter. "n" is
    // at 2 and gives ■, an unknown sign gives the tick.
    const qsizetype known = QStringLiteral("8lnuH").indexOf(sign);
    return sign.size() == 1 && known >= 0 ? QStringLiteral("✗●■◆★").sliced(known, 1) : QStringLiteral("✓");
}

TPdfFormText FormText(QPDF& pdf, TObject widget, QPDFFormFieldObjectHelper field, const QString& shown) {
    // The same bits mean other things in buttons and choices, so these get no flags.
    const int flags = field.isText() ? field.getFlags() : 0;
    TObject decoration = Key(widget, "/MK"), lineWidth = Key(Key(widget, "/BS"), "/W");
    TPdfFormText text{.Text = shown,
                      .Box = BoxOf(widget.getKey("/Rect")),
                      .Quarters = QuartersOf(Key(decoration, "/R")),
                      .IsMultiline = (flags & ff_tx_multiline) != 0,
                      .BackColor = ColorOf(Key(decoration, "/BG")),
                      .LineColor = ColorOf(Key(decoration, "/BC")),
                      .LineWidth = lineWidth.isNull() ? 1 : NumberOf(lineWidth)};
    // The assignment is meant. ListLines starts at the same /TI as it did for ShownText, so the
    // indexes fit the shown lines.
    if ((text.IsList = IsList(field)))
        ListLines(field, &text.Chosen);
    if (flags & ff_tx_comb)
        text.Cells = int(std::clamp(NumberOf(field.getInheritableFieldValue("/MaxLen")), 0.0, 1000.0));
    const bool isCentered = field.getQuadding() == 1 || field.getFieldType() == "/Btn";
    text.Alignment = isCentered                 ? Qt::AlignHCenter
                     : field.getQuadding() == 2 ? Qt::AlignRight
                                                : Qt::AlignLeft;
    text.Style = DefaultStyle(pdf, field.getDefaultAppearance());
    return text;
}

}

TPdfTextStyle DefaultStyle(QPDF& pdf, const std::string& appearance) {
    TPdfTextStyle style;
    TOperationReader reader;
    // The parser needs a stream, so each call adds a new one to `pdf`. Later operators overrule
    // earlier ones.
    pdf.newStream(appearance).parseAsContents(&reader);
    for (const TPdfOperation& operation : reader.Operations)
        if (operation.Operator == "Tf" && !operation.Numbers.empty()) {
            const TObject fonts = Key(Key(Key(pdf.getRoot(), "/AcroForm"), "/DR"), "/Font");
            // The operand, such as /Helv, is a key in the form's fonts. Without a /BaseFont there,
            // the key itself serves as the name, and mid(1) cuts its slash.
            const QByteArray name = NameOf(Key(Key(fonts, operation.Name.toStdString()), "/BaseFont"));
            style.FontName = QString::fromUtf8((name.isEmpty() ? operation.Name : name).mid(1));
            style.Size = operation.Numbers.back();
        } else if (QByteArrayList{"g", "rg", "k"}.contains(operation.Operator)) {
            style.Color = ColorOf(operation.Numbers).value_or(style.Color);
        }
    return style;
}

std::vector<TPdfFormText> TakeUnseenTexts(QPDFAcroFormDocumentHelper& form, const TObject& page,
                                          qsizetype& letters) {
    const bool areOutdated = form.getNeedAppearances();
    std::vector<TPdfFormText> texts;
    for (QPDFAnnotationObjectHelper widget : form.getWidgetAnnotationsForPage(page)) {
        QPDFFormFieldObjectHelper field = form.getFieldForAnnotation(widget);
        const QString value = ShownText(widget, field);
        TObject look = widget.getAppearanceStream("/N");
        // An existing appearance stays unless the form calls its appearances outdated and the
        // library can't mend this one. Widgets that were hidden by an earlier call are passed
        // over, too.
        if (value.isEmpty() || (widget.getFlags() & (an_invisible | an_hidden | an_no_view)) ||
            (look.isStream() && (!areOutdated || IsMended(field, value, look))))
            continue;
        // A text beyond the allowance isn't cut but ends the loop, and its widget stays as it is.
        // With 10 letters left, texts of 6 and 5 give only the first and leave -1, so a later call
        // with the same counter takes nothing.
        if ((letters -= value.size()) < 0)
            break;
        texts.push_back(FormText(form.getQPDF(), widget.getObjectHandle(), field, value));
        widget.getObjectHandle().replaceKey("/F", TObject::newInteger(an_hidden));
    }
    return texts;
}

std::vector<TObject> SignedFields(QPDF& pdf) {
    std::vector<TObject> signedOnes, family = Items(Key(Key(pdf.getRoot(), "/AcroForm"), "/Fields"));
    for (const TObject& page : pdf.getAllPages()) // some programs don't list the field in the form
        std::ranges::copy(Items(Key(page, "/Annots")), std::back_inserter(family));
    std::set<QPDFObjGen> seen;
    while (!family.empty()) {
        const TObject field = family.back();
        family.pop_back();
        if (!IsNew(field, seen))
            continue;
        if (Key(Key(field, "/V"), "/ByteRange").isArray())
            signedOnes.push_back(field);
        std::ranges::copy(Items(Key(field, "/Kids")), std::back_inserter(family));
    }
    return signedOnes;
}

void MendForm(QPDF& pdf) {
    std::set<QPDFObjGen> pages, seen;
    // Collects the pages and the nodes above them. The climb ends at a node already seen, as pages
    // share their parents and a damaged tree may run in circles.
    for (TObject node : pdf.getAllPages())
        for (; node.isIndirect() && IsNew(node, pages); node = Key(node, "/Parent")) {
        }
    const auto mayBeField = [&](TObject object) {
        if (!object.isDictionary() || pages.contains(object.getObjGen()))
            return false;
        // A dictionary outside the page tree may still call itself a page. It is kept under
        // another type, so this test also changes the object.
        if (const QByteArray type = NameOf(object.getKey("/Type")); type == "/Page" || type == "/Pages")
            object.replaceKey("/Type", TObject::newName("/Annot"));
        return true;
    };
    std::vector<TObject> family;
    const auto mendList = [&](TObject owner, const char* key) {
        if (!Key(owner, key).isArray())
            return;
        std::vector<TObject> members = Items(owner.getKey(key));
        std::erase_if(members, std::not_fn(mayBeField));
        // If several members were direct objects, the library would take the first one for all of them.
        for (TObject& member : members)
            member = member.isIndirect() ? member : pdf.makeIndirectObject(member);
        owner.replaceKey(key, TObject::newArray(members));
        std::ranges::copy_if(members, std::back_inserter(family),
                             [&](const TObject& member) { return IsNew(member, seen); });
    };
    for (const TObject& page : pdf.getAllPages())
        mendList(page, "/Annots");
    mendList(Key(pdf.getRoot(), "/AcroForm"), "/Fields");
    while (!family.empty()) {
        TObject member = family.back();
        family.pop_back();
        mendList(member, "/Kids");
        // Going up as well as down reaches relatives that neither a page nor the form lists. A
        // missing parent is null and fails the test, and then there is nothing to remove.
        if (TObject parent = member.getKey("/Parent"); !mayBeField(parent))
            member.removeKey("/Parent");
        else if (IsNew(parent, seen))
            family.push_back(parent);
    }
}

}
