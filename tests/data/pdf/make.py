#!/usr/bin/env python3
"""Writes sample.pdf, protected.pdf with the password "sesame", and form.pdf. Needs qpdf."""
import os
import subprocess

os.chdir(os.path.dirname(os.path.abspath(__file__)))


def stream(data, keys=""):
    return f"<< {keys} /Length {len(data)} >>\nstream\n{data}\nendstream"


def page(content, more=""):
    return f"<< /Type /Page /Parent 2 0 R /Resources 3 0 R /Contents {content} 0 R {more} >>"


objects = [
    "<< /Type /Catalog /Pages 2 0 R /Dests << /third [8 0 R /Fit] >> /Outlines 16 0 R"
    " /PageLabels << /Nums [0 << /P (A-) /S /D >>] >> /Names << /EmbeddedFiles << /Names [(note) 19 0 R] >> >>"
    " /AcroForm << /Fields [14 0 R] /NeedAppearances true /DR 3 0 R /DA (/F1 20 Tf 0 g) >> >>",
    "<< /Type /Pages /Count 4 /Kids [6 0 R 7 0 R 8 0 R 9 0 R] /MediaBox [0 0 300 200] >>",
    # All pages share their resources.
    "<< /Font << /F1 4 0 R >> /XObject << /Im1 5 0 R >> >>",
    "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica /Encoding /WinAnsiEncoding >>",
    stream("SECRETPIXELS", "/Subtype /Image /Width 2 /Height 2 /ColorSpace /DeviceRGB /BitsPerComponent 8"),
    page(10, "/Annots [<< /Subtype /Link /Rect [20 20 60 40] /Border [0 0 0] /Dest /third >>"
             " << /Subtype /Link /Rect [80 20 120 40] /Border [0 0 0] /A << /S /GoTo /D [7 0 R /Fit] >> >>"
             " << /Subtype /Link /Rect [140 20 180 40] /Border [0 0 0]"
             " /A << /S /URI /URI (https://example.org/) >> >>"
             " << /Subtype /FreeText /Rect [200 150 290 190] /Contents (Note) /DA (/F1 11 Tf) >>]"),
    page(11),
    page(12, "/Rotate 90 /CropBox [10 20 290 190]"),
    page(13, "/Annots [14 0 R]"),
    # The second text has its font and its colour from the first.
    stream("1 0 0 rg 220 20 60 40 re f\n0 g BT 0 0 1 rg /F1 20 Tf 20 160 Td (Alpha first) Tj ET\n"
           "BT 20 100 Td (Second block) Tj ET"),
    stream("BT /F1 20 Tf 20 160 Td (Bravo secret) Tj ET q 50 0 0 50 20 20 cm /Im1 Do Q"),
    stream("BT /F1 20 Tf 40 150 Td (Charlie turned) Tj ET 1 0 0 rg 20 30 60 40 re f"),
    stream("BT /F1 20 Tf 20 160 Td (Delta first) Tj ET"),
    "<< /Type /Annot /Subtype /Widget /FT /Tx /T (name) /V (Filled in) /F 4 /Rect [20 40 200 80] /P 9 0 R >>",
    "<< /Title (Sample) >>",
    "<< /First 17 0 R /Last 18 0 R /Count 2 >>",
    "<< /Title (About Bravo) /Parent 16 0 R /Next 18 0 R /Dest [7 0 R /Fit] >>",
    "<< /Title (About Delta) /Parent 16 0 R /Prev 17 0 R /Dest [9 0 R /Fit] >>",
    "<< /Type /Filespec /F (note.txt) /EF << /F 20 0 R >> >>",
    stream("Attached", "/Type /EmbeddedFile"),
]


def write_draft(objects, info=""):
    text = "%PDF-1.4\n" + "".join(f"{n} 0 obj\n{body}\nendobj\n" for n, body in enumerate(objects, 1))
    with open("draft.pdf", "w") as file:
        file.write(text + f"trailer << /Root 1 0 R {info} /Size {len(objects) + 1} >>\n%%EOF\n")


write_draft(objects, "/Info 15 0 R")
qpdf = ["qpdf", "--no-warn", "--warning-exit-0", "--static-id", "draft.pdf"]
subprocess.run(qpdf + ["--compress-streams=n", "sample.pdf"], check=True)
subprocess.run(qpdf + ["--encrypt", "sesame", "owner", "256", "--", "protected.pdf"], check=True)


def field(top, keys):
    return f"<< /Type /Annot /Subtype /Widget /F 4 /P 3 0 R /Rect [20 {top - 40} 180 {top}] {keys} >>"


# What is filled in is in no picture of the fields, or an old one is there.
old_text = "BT /F1 12 Tf 2 20 Td (Outdated) Tj ET"
look = "/Subtype /Form /BBox [0 0 160 40] /Resources 12 0 R"
write_draft([
    "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [5 0 R 6 0 R 7 0 R 8 0 R 9 0 R 13 0 R] /NeedAppearances true"
    " /DR 12 0 R /DA (/F1 12 Tf 0 g) >> >>",
    "<< /Type /Pages /Count 1 /Kids [3 0 R] >>",
    "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 200 300] /Annots [5 0 R 6 0 R 7 0 R 8 0 R 9 0 R 13 0 R] >>",
    "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica /Encoding /WinAnsiEncoding >>",
    field(290, "/FT /Tx /T (a) /Ff 4096 /V (First line\\nand a second one that is longer) /AP << /N 10 0 R >>"),
    field(240, "/FT /Tx /T (b) /V (Plain) /AP << /N 10 0 R >>"),
    field(190, "/FT /Tx /T (c) /V <FEFF 0141 00F3 0064 017A> /AP << /N 11 0 R >>"),
    field(140, "/FT /Ch /T (d) /Ff 131072 /V (uk) /Opt [[(fr) (France)] [(uk) (Britain)]]"),
    field(90, "/FT /Btn /T (e) /V /On /AS /On /MK << /CA (8) >>"),
    stream(old_text, look),
    stream(f"/Tx BMC {old_text} EMC", look),
    "<< /Font << /F1 4 0 R >> >>",
    field(40, "/FT /Ch /T (f) /V (c) /TI 1 /Opt [(Hidden) (Ceylon) [(c) (Assam)] (Half seen) (Below)]"),
])
subprocess.run(qpdf + ["--compress-streams=n", "form.pdf"], check=True)
os.remove("draft.pdf")
